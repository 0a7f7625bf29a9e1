#include "Model/Contacts/ContactMaterials.h"

#include <algorithm>
#include <cmath>

#include "Model/VEQDynPhysical.h"
#include "Shapes/VEQDynCompound.h"

namespace {

/// Values of a surface as far as two of them combine.
struct Surface {
    double restitution = 0.5;
    double friction = 0.5;
    double dynamicFriction = 0.55;
    double secondFriction = 0.55;
    bool dynamicFrictionEnabled = false;
    TYVDynMaterialOperator restitutionOperator = TYVDynArithmeticAverage;
    TYVDynMaterialOperator frictionOperator = TYVDynGeometricAverage;

    explicit Surface(const VEQDynMaterial* m) {
        if (!m) return;
        restitution = m->restitution;
        friction = m->friction;
        dynamicFriction = m->dynamicFriction;
        secondFriction = m->secondFriction;
        dynamicFrictionEnabled = m->dynamicFrictionEnabled;
        restitutionOperator = m->restitutionOperator;
        frictionOperator = m->frictionOperator;
    }
};

double Combine(TYVDynMaterialOperator how, double a, double b) {
    switch (how) {
        case TYVDynGeometricAverage:
            return std::sqrt(a * b);
        case TYVDynMinimum:
            return std::min(a, b);
        case TYVDynMultiply:
            return a * b;
        case TYVDynAddition:
            return a + b;
        case TYVDynMaximum:
            return std::max(a, b);
        default:
            return 0.5 * (a + b);
    }
}

}  // namespace

int GetContactPart(const VEQDynCollidable& collidable, unsigned feature) {
    const VEQDynShape* shape = collidable.GetShape();
    if (!shape || shape->GetKind() != eCompound) return -1;
    return static_cast<const VEQDynCompound&>(*shape).GetPartOfFeature(feature);
}

VEQDynMaterial* GetPartMaterial(const VEQDynCollidable& collidable, int part) {
    const VEQDynShape* shape = collidable.GetShape();
    if (shape && shape->GetKind() == eCompound) {
        VEQDynMaterial* material = static_cast<const VEQDynCompound&>(*shape).GetPartMaterial(part);
        if (material) return material;
    }
    const VEQDynPhysical* body = collidable.AsPhysical();
    return body ? body->GetMaterial() : nullptr;
}

VEQDynMaterial* GetContactPartMaterial(const VEQDynCollidable& collidable, unsigned feature) {
    return GetPartMaterial(collidable, GetContactPart(collidable, feature));
}

VEQDynContactProperties CombineContactMaterials(const MaterialPairTable* table, const VEQDynCollidable& a,
                                                unsigned featureA, const VEQDynCollidable& b, unsigned featureB) {
    return CombineMaterials(table, GetContactPartMaterial(a, featureA), GetContactPartMaterial(b, featureB));
}

VEQDynContactProperties CombineMaterials(const MaterialPairTable* table, const VEQDynMaterial* materialA,
                                         const VEQDynMaterial* materialB) {
    if (table) {
        if (const VEQDynContactProperties* entry = table->FindPairProperties(materialA, materialB)) return *entry;
    }
    const Surface sa(materialA), sb(materialB);
    const auto frictionOperator = std::max(sa.frictionOperator, sb.frictionOperator);
    VEQDynContactProperties combined;
    combined.restitution =
        Combine(std::max(sa.restitutionOperator, sb.restitutionOperator), sa.restitution, sb.restitution);
    combined.friction = Combine(frictionOperator, sa.friction, sb.friction);
    combined.secondFriction = Combine(frictionOperator, sa.secondFriction, sb.secondFriction);
    combined.dynamicFriction = sa.dynamicFrictionEnabled || sb.dynamicFrictionEnabled
                                   ? Combine(frictionOperator, sa.dynamicFriction, sb.dynamicFriction)
                                   : combined.friction;
    return combined;
}
