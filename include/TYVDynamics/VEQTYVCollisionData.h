#pragma once

#include <algorithm>

/// Contact that a host's own collision detector hands to the library, in the host's units. The collidables are numbered
/// by the detector; a part is that of a compound, −1 where there is none.
class VEQTYVCollisionData {
public:
    enum Kind : int {
        Contact = 1,
        TriangleContact = 2  // a contact that also knows its triangle and its area
    };

    explicit VEQTYVCollisionData(Kind kind = Contact) : kind_(kind) {}
    bool isA(int kind) const { return kind == kind_ || kind == Contact; }

    void SetIndices(int a, int b, int partA, int partB) {
        collidableA_ = a;
        collidableB_ = b;
        partA_ = partA;
        partB_ = partB;
    }
    void GetIndices(int& a, int& b, int& partA, int& partB) const {
        a = collidableA_;
        b = collidableB_;
        partA = partA_;
        partB = partB_;
    }

    /// On B; the point of A that touches it is point − depth · normal.
    void SetCollisionPoint(double x, double y, double z) { Set(point_, x, y, z); }
    void GetCollisionPoint(double& x, double& y, double& z) const { Get(point_, x, y, z); }
    /// Unit vector from B towards A.
    void SetCollisionNormal(double x, double y, double z) { Set(normal_, x, y, z); }
    void GetCollisionNormal(double& x, double& y, double& z) const { Get(normal_, x, y, z); }

    /// Three vertices, x, y, z each.
    void SetTriangleCoordinates(const double (&vertices)[9]) { std::copy(vertices, vertices + 9, triangle_); }
    void GetTriangleCoordinates(double (&vertices)[9]) const { std::copy(triangle_, triangle_ + 9, vertices); }

    double depth = 0.0;  // positive where the collidables overlap
    double area = 0.0;   // of the contact

private:
    static void Set(double (&to)[3], double x, double y, double z) {
        to[0] = x;
        to[1] = y;
        to[2] = z;
    }
    static void Get(const double (&from)[3], double& x, double& y, double& z) {
        x = from[0];
        y = from[1];
        z = from[2];
    }

    Kind kind_;
    int collidableA_ = -1;
    int collidableB_ = -1;
    int partA_ = -1;
    int partB_ = -1;
    double point_[3] = {};
    double normal_[3] = {};
    double triangle_[9] = {};
};
