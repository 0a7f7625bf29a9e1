#pragma once

#include <TYVDynamics/TYVDynEnumerations.h>

#include <memory>
#include <source_location>
#include <string>

class TYVDynFactory;
class TYVDynMessageReceiverInterface;
class TYVDynObject;
class VEQDynAddRefClass;
class VEQDynImplClass;

/// Says something that has to reach somebody: the object's message receiver or, where the host has none, the standard
/// output. A line break at the beginning is for the latter alone.
void Complain(const VEQDynAddRefClass& object, TYVDynMessageLevel level, TYVDynMessageID id, const std::string& text);

/// Tells the host now or, in the middle of an operation, when that is done: whoever has sent the message may have gone
/// by then, so what the host may read belongs to it.
void Tell(TYVDynMessageReceiverInterface& receiver, TYVDynMessageLevel level, TYVDynMessageID id,
          const std::string& text, const std::shared_ptr<const void>& data);
/// The same from an object that may have a receiver.
void SendData(const VEQDynAddRefClass& object, TYVDynMessageLevel level, TYVDynMessageID id, const std::string& text,
              const std::shared_ptr<const void>& data);

/// Tells the host an error of an operation that it calls, on an object or, for null, on the factory. The text begins
/// with its name.
void ReportCall(const TYVDynFactory& factory, const TYVDynObject* object, const std::source_location& operation,
                const char* what);

/// Begins the name of an object until the host gives it another one.
inline constexpr char ownNamePrefix[] = "VEQDynImplClass";

/// The name that the host has given to an object; without one its kind does.
std::string GetNameOr(const char* kind, const VEQDynImplClass& object);
/// The text with the name that the host has given to what it is about; without one it stays as it is.
std::string AddName(const std::string& text, const VEQDynImplClass& subject);
