#include "Frame/HostMessages.h"

#include <TYVDynamics/TYVDynMessage.h>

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
    if (!WaitingMessages::AreOfPart() && !receiver.IsMessageLevelActive(level)) return;
    if (WaitingMessages::AreWaiting())
        return WaitingMessages::Add([=, &receiver] { Tell(receiver, level, id, text, data); });
    const TYVDynMessage message{level, id, text.c_str(), data.get()};
    receiver.ReceiveMessage(&message);
}

void SendData(const VEQDynAddRefClass& object, TYVDynMessageLevel level, TYVDynMessageID id, const std::string& text,
              const std::shared_ptr<const void>& data) {
    if (object.GetTYVDynMessageReceiver()) Tell(*object.GetTYVDynMessageReceiver(), level, id, text, data);
}

std::string AddName(const std::string& text, const VEQDynImplClass& subject) {
    const std::string& name = subject.GetUniqueStringId().GetText();
    return name.empty() || name.starts_with(ownNamePrefix) ? text : text + " (" + name + ")";
}
