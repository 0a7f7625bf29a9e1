#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

class TYVDynJoint;

/// What the library has to tell its host.
struct TYVDynMessage {
    TYVDynMessageLevel level;
    TYVDynMessageID id;
    const char* text;  // valid during the call only; most end with the name that the host has given to what it is about
    /// Null, or what the message is about, as long as the call lasts:
    ///
    /// - SOLVER_JOINT_BREAK_AFTER_RUN: a `TYVDynJointError`.
    /// - SOLVER_TOO_MUCH_COLLISION: the number of contacts, an int.
    /// - SOLVER_PENETRATION_DEPTH_GT_MAX: the ratio of the largest depth to what is permitted, a double.
    /// - SOLVER_DASSL_CONVERGENCE_FAILED: a `TYVDynDAEFlagEnum`.
    /// - All others: an object of the library, which tells senders apart.
    const void* sender;
};

/// How far a joint has come apart.
struct TYVDynJointError {
    bool isLinearBroken;
    bool isAngularBroken;
    double errors[6];  // along and about the axes of the joint's first frame; in the host's units, and radians
    TYVDynJoint* joint;
};

/// Takes the library's messages; implemented by the host and given to the factory.
class TYVDynMessageReceiverInterface {
public:
    virtual ~TYVDynMessageReceiverInterface() = default;
    /// Asked before every message. A message of a level that is not active is not even written.
    virtual bool IsMessageLevelActive(TYVDynMessageLevel level) = 0;
    /// Operations that take a while, such as a step or loading a state, speak when they are done: then the host may
    /// call anything, also remove and release what it hears of, or the solver itself. Others may speak in the middle of
    /// their work: what they were called with has to last until they return.
    virtual void ReceiveMessage(const TYVDynMessage* message) = 0;
};
