/*
 * Puts the state of vehicles and keyframed moves into a snapshot and brings it back. Both name
 * their body by its index in the list of objects, so a snapshot fits only a model that lists its
 * bodies in the same order. Restoring looks these indices up without checking them, so the test of
 * fit has to come first.
 */
#include "Driver/SnapshotParts.h"

#include <algorithm>

#include "Driver/VEQDynVehicle.h"
#include "Solvers/Snapshots/ModelObjects.h"
#include "Solvers/Snapshots/SimulationSnapshot.h"

using Model = SimulationSnapshot;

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
    if (moves) moves->NoteThrows();
    for (int i = 0; moves && i < moves->GetNbActions(); ++i) {
        // A copy, since its references are cleared below while the controller goes on using its
        // own.
        VEQDynKeyframedControlAction action = *moves->GetAction(i);
        const int body = objects.Find(action.body.Get());
        // Without an index the move could not find its body again, so it is left out.
        if (body < 0) continue;
        // Taken while the action still has its body and constraint.
        const auto hold = VEQDynKeyframedController::GetHold(action);
        action.body = {};
        action.constraint = {};
        model.moves.push_back({body, std::move(action), hold});
    }
}

// Empty lists fit any model. With three bodies, a move of body 3 is refused, as indices end at 2.
bool DoPartsFit(const ModelObjects& objects, const Model& model) {
    return std::ranges::all_of(model.vehicles,
                               [&](const Model::VehicleMemory& memory) {
                                   const VEQDynVehicle* vehicle = FindVehicle(objects, memory.body);
                                   return vehicle && vehicle->GetWheelStates().size() == memory.wheels.size();
                               }) &&
           std::ranges::all_of(model.moves, [&](const Model::MoveMemory& move) {
               return move.body >= 0 && move.body < std::ssize(objects.bodies) &&
                      move.action.kind >= VEQDynKeyframedControlAction::ePositionAndOrientation &&
                      move.action.kind <= VEQDynKeyframedControlAction::eOrientation;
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
    // Even when the snapshot has no moves, so that none of the present ones outlives the
    // restoring.
    moves->ForgetActions();
    for (const Model::MoveMemory& move : model.moves) {
        VEQDynPhysical& body = *objects.bodies[move.body];
        const VEQDynPhysical::Motion motion = body.GetMotion();  // a new hold would let it rest anew
        // The snapshot stays unchanged and can be restored again; only the copy gets the body that
        // was cleared on storing.
        VEQDynKeyframedControlAction action = move.action;
        action.body = VEQDynPublicRef<VEQDynPhysical>(&body);
        moves->ResumeAction(std::move(action), move.hold);
        body.SetMotion(motion);
    }
}
