#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

/// What the library has to tell its host.
struct TYVDynMessage {
    TYVDynMessageLevel level;
    TYVDynMessageID id;
    const char* text;    // valid during the call only
    const void* sender;  // object of the library, or null; tells senders apart
};

/// Takes the library's messages; implemented by the host and given to the factory.
class TYVDynMessageReceiverInterface {
public:
    virtual ~TYVDynMessageReceiverInterface() = default;
    /// Asked before every message. A message of a level that is not active is not even written.
    virtual bool IsMessageLevelActive(TYVDynMessageLevel level) = 0;
    virtual void ReceiveMessage(const TYVDynMessage* message) = 0;
};
