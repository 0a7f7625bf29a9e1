/*
 * Gives tests a small pair of objects: an implementation that maps one output and one parameter
 * for expressions, and a public object around it that records scalings and shifts instead of
 * applying them. Both are allocated with the factory's allocator.
 */
#pragma once

#include <TYVDynamics/TYVDynObject.h>

#include <vector>

#include "Frame/VEQDynImplClass.h"
#include "tests/Support/TestFactory.h"

/// Model object with one output and one parameter.
class Part : public VEQDynImplClass {
public:
    explicit Part(VEQMemAllocator& allocator) : VEQDynImplClass(allocator, true) {}

    // The two ids handled here never reach the base class, which gets the others.
    void MapOuputParamValue(TYVDynOutputParamEnum id, VEQKJVariable* variable) override {
        if (id == O_SpringLength) return MapInputForExpression(id, variable);
        if (id == P_Stiffness) return MapParameterForExpression(id, variable);
        VEQDynImplClass::MapOuputParamValue(id, variable);
    }
    using VEQDynImplClass::SetOutputValue;
};

class PublicPart : public TYVDynObject {
public:
    PublicPart(Part& implementation, TYVDynFactory& factory) : TYVDynObject(factory, implementation) {}

    /// With the factory's message receiver and expression manager, as all objects get them.
    static PublicPart* Create(TYVDynFactory& factory) {
        VEQMemAllocator& allocator = *factory.GetMemAllocator();
        auto* part = new (allocator) Part(allocator);
        part->SetTYVDynMessageReceiver(factory.GetTYVDynMessageReceiver());
        part->SetExpressionManager(factory.GetExpressionManager());
        return VEQMemAllocator::NewObject<PublicPart>(allocator, *part, factory);
    }

    // The cast holds because the constructor accepts nothing but a Part.
    Part* GetPart() const { return static_cast<Part*>(GetImplementation()); }

    void ScaleMass(double factor) override { massFactors.push_back(factor); }
    void ScaleDistance(double factor) override { distanceFactors.push_back(factor); }
    // Only the shift along x is kept.
    void TranslateOrigin(double x, double, double) override { shifts.push_back(x); }

    // One entry per call, in the order of the calls.
    std::vector<double> massFactors, distanceFactors, shifts;
};
