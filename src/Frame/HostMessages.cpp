#include "Frame/HostMessages.h"

#include "Frame/VEQDynImplClass.h"
#include "Support/PrintOut.h"

void Complain(const VEQDynAddRefClass& object, TYVDynMessageLevel level, TYVDynMessageID id, const std::string& text) {
    if (object.GetTYVDynMessageReceiver()) {
        object.SendMessage(level, id, text.c_str() + (text.starts_with('\n') ? 1 : 0));
    } else {
        PrintOut("%s\n", text.c_str());
    }
}

std::string AddName(const std::string& text, const VEQDynImplClass& subject) {
    const std::string& name = subject.GetUniqueStringId().GetText();
    return name.empty() || name.starts_with(ownNamePrefix) ? text : text + " (" + name + ")";
}
