#include "Driver/SnapshotParts.h"

#include <algorithm>

#include "Driver/VEQDynVehicle.h"
#include "Solvers/Snapshots/ModelObjects.h"
#include "Solvers/Snapshots/VEQDynGraphDataModel.h"

using Model = VEQDynGraphDataModel;

namespace {

/// Null when the number is none of a vehicle.
VEQDynVehicle* FindVehicle(const ModelObjects& objects, int body) {
    const bool isThere = body >= 0 && body < std::ssize(objects.bodies);
    return isThere ? dynamic_cast<VEQDynVehicle*>(objects.bodies[body]) : nullptr;
}

}  // namespace

void StoreParts(const ModelObjects& objects, VEQDynKeyframedController* moves, Model& model) {
    for (int i = 0; i < std::ssize(objects.bodies); ++i) {
        if (const VEQDynVehicle* vehicle = FindVehicle(objects, i))
            model.vehicles.push_back({i, vehicle->GetOwnLoad(), vehicle->GetWheelStates(), vehicle->GetCargo()});
    }
    for (int i = 0; moves && i < moves->GetNbActions(); ++i) {
        const VEQDynKeyframedControlAction& action = *moves->GetAction(i);
        const int body = objects.Find(action.body.Get());
        if (body < 0) continue;
        model.moves.push_back({body, action.kind, action.point, action.position, action.orientation,
                               action.maximumForce, action.maximumTorque, action.freeDirection, action.isFinished,
                               VEQDynKeyframedController::GetHold(action)});
    }
}

bool DoPartsFit(const ModelObjects& objects, const Model& model) {
    return std::ranges::all_of(model.vehicles,
                               [&](const Model::VehicleMemory& memory) {
                                   const VEQDynVehicle* vehicle = FindVehicle(objects, memory.body);
                                   return vehicle && vehicle->GetWheelStates().size() == memory.wheels.size();
                               }) &&
           std::ranges::all_of(model.moves, [&](const Model::MoveMemory& move) {
               return move.body >= 0 && move.body < std::ssize(objects.bodies) &&
                      move.kind >= VEQDynKeyframedControlAction::ePositionAndOrientation &&
                      move.kind <= VEQDynKeyframedControlAction::eOrientation;
           });
}

void RestoreParts(const ModelObjects& objects, VEQDynKeyframedController* moves, const Model& model) {
    for (const Model::VehicleMemory& memory : model.vehicles) {
        VEQDynVehicle& vehicle = *FindVehicle(objects, memory.body);
        vehicle.SetStepForce(memory.stepForce);
        vehicle.SetWheelStates(memory.wheels);
        vehicle.AddCargo(memory.cargo);
    }
    if (!moves) return;
    moves->ForgetActions();
    for (const Model::MoveMemory& move : model.moves) {
        VEQDynPhysical& body = *objects.bodies[move.body];
        const VEQDynPhysical::Motion motion = body.GetMotion();  // a new hold would let it rest anew
        moves->ResumeAction(
            {move.kind, VEQDynPublicRef<VEQDynPhysical>(&body), VEQTYV3Point(move.point), VEQTYV3Point(move.position),
             move.orientation, move.maximumForce, move.maximumTorque, move.freeDirection, nullptr, move.isFinished},
            move.hold);
        body.SetMotion(motion);
    }
}
