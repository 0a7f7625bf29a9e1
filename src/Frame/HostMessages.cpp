/*
 * Carries texts to the host's message receiver. SendData and ReportCall both end in Tell, which
 * drops, queues or delivers a message. Complain goes through the object's own SendMessage instead,
 * and falls back to the standard output when the object has no receiver. The name helpers at the
 * end only build text for such messages.
 */
#include "Frame/HostMessages.h"

#include <TYVDynamics/TYVDynFactory.h>
#include <TYVDynamics/TYVDynMessage.h>

#include <string_view>

#include "Frame/VEQDynImplClass.h"
#include "Support/PrintOut.h"
#include "Support/WaitingMessages.h"

void Complain(const VEQDynAddRefClass& object, TYVDynMessageLevel level, TYVDynMessageID id, const std::string& text) {
    if (object.GetTYVDynMessageReceiver()) {
        object.SendMessage(level, id, text.c_str() + (text.starts_with('\n') ? 1 : 0));
    } else {
        PrintOut("%s\n", text.c_str());
    }
}

void Tell(TYVDynMessageReceiverInterface& receiver, TYVDynMessageLevel level, TYVDynMessageID id,
          const std::string& text, const std::shared_ptr<const void>& data) {
    // When AreOfPart holds, the level is not tested here, so the message goes on whatever the
    // receiver has switched off.
    if (!WaitingMessages::AreOfPart() && !receiver.IsMessageLevelActive(level)) return;
    // The closure copies the text and shares the data but refers to the receiver, which must still
    // exist when the queue runs. Running it enters Tell again.
    if (WaitingMessages::AreWaiting())
        return WaitingMessages::Add([=, &receiver] { Tell(receiver, level, id, text, data); });
    const TYVDynMessage message{level, id, text.c_str(), data.get()};
    receiver.ReceiveMessage(&message);
}

void SendData(const VEQDynAddRefClass& object, TYVDynMessageLevel level, TYVDynMessageID id, const std::string& text,
              const std::shared_ptr<const void>& data) {
    if (object.GetTYVDynMessageReceiver()) Tell(*object.GetTYVDynMessageReceiver(), level, id, text, data);
}

namespace {

/// `Class::Operation` of a signature.
std::string_view FindName(std::string_view signature) {
    // "void A::B(int)" is cut to "void A::B", then to "A::B". Without a space rfind gives npos,
    // and adding 1 wraps to 0, so the whole text stays.
    signature = signature.substr(0, signature.find('('));
    return signature.substr(signature.rfind(' ') + 1);
}

}  // namespace

void ReportCall(const TYVDynFactory& factory, const TYVDynObject* object, const std::source_location& operation,
                const char* what) {
    TYVDynMessageReceiverInterface* receiver = factory.GetTYVDynMessageReceiver();
    if (!receiver || !receiver->IsMessageLevelActive(TYVDynMessageLevel_ERROR)) return;
    const std::string text = std::string(FindName(operation.function_name())) + ": " + what;
    // An empty owner beside the object's address makes a pointer that counts and deletes nothing.
    Tell(*receiver, TYVDynMessageLevel_ERROR, TYVDynMessageID_UNDEFINE, text, {std::shared_ptr<void>(), object});
}

std::string GetNameOr(const char* kind, const VEQDynImplClass& object) {
    const std::string& name = object.GetUniqueStringId().GetText();
    return name.empty() || name.starts_with(ownNamePrefix) ? kind : name;
}

std::string AddName(const std::string& text, const VEQDynImplClass& subject) {
    const std::string name = GetNameOr("", subject);
    return name.empty() ? text : text + " (" + name + ")";
}
