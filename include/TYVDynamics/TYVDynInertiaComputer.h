#pragma once

#include <memory>

#include <TYVDynamics/TYVDynToolsOp.h>

class TYVDynInertia;
class TYVDynShape;
class VEQDynShape;

/// Made by a host that wants to keep what an inertia computer gets and finds.
class TYVDynInertiaWriter {
public:
    virtual ~TYVDynInertiaWriter() = default;

    /// The shape may be null. The allocator is that of the computer.
    virtual void WriteShape(const VEQDynShape* shape, VEQMemAllocator& allocator) = 0;
    virtual void WriteVolumicMass(double density) = 0;
    virtual void WriteMass(double mass) = 0;
    virtual void WriteVolume(double volume) = 0;
    virtual void WriteCoG(const double centre[3]) = 0;
    virtual void WritePrincipalInertia(const double moments[3], const double quaternion[4]) = 0;
};

/// Computes the mass properties of a solid shape with the same density everywhere, in the shape's frame.
///
/// A mesh that is open counts as filled nearly to its rim when it is a bowl, and as a thin plate when it is flat or
/// hardly bent. What stands in between weighs the more, the hollower it is.
class TYVDynInertiaComputer : public TYVDynToolsOp {
public:
    /// The shape may be null and follow later.
    TYVDynInertiaComputer(VEQMemAllocator& allocator, TYVDynShape* shape, double density);
    ~TYVDynInertiaComputer() override;

    virtual void SetShape(TYVDynShape* shape);
    virtual void SetVolumicMass(double density);
    /// False without a shape and for shapes that are no solids, such as planes. The results are then zero.
    virtual bool Run();

    virtual double GetMass() const;
    virtual void GetCoG(double centre[3]) const;
    /// Moments about the principal axes through the centre of gravity, and the orientation of these axes as a
    /// quaternion in the order that `VEQDynXYZWAutoSwapActive` tells.
    virtual void GetPrincipalInertia(double moments[3], double quaternion[4]) const;
    virtual double GetVolume() const;
    /// Gives the results to the inertia of a body; null is ignored.
    virtual void ApplyToInertiaObject(TYVDynInertia* inertia) const;

    virtual void WriteInput(TYVDynInertiaWriter& writer) const;
    virtual void WriteOutput(TYVDynInertiaWriter& writer) const;

private:
    struct Work;

    std::unique_ptr<Work> work_;
};

extern "C" {
/// Null without memory. The environment can put a plug-in between host and computer; without one, `isPlain` becomes 1.
TYVDynInertiaComputer* TYVDynCreateInertiaComputer(VEQMemAllocator& allocator, int* isPlain, TYVDynShape* shape,
                                                   double density);
}
