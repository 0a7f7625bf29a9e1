/*
 * Shows the host's observer the steps that lie within one of its own. Begin() stores the contacts
 * of the set-out and switches showing on; from then on BeginOwn() and EndOwn() frame a mechanism's
 * own step with those stored contacts, until End() or Stop() drops them. Every call to the
 * observer goes through GetObserver(), which casts the solver's user pointer unchecked, so
 * AreWatched() has to have held beforehand.
 */
#include "Driver/Steps/InnerSteps.h"

#include <TYVDynamics/TYVDynInternalFrameObserver.h>
#include <TYVDynamics/TYVDynSolver.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <string>

#include "Driver/VEQDynSolver.h"
#include "Support/EnvironmentVariables.h"

// The variable is read once per process, at the first call; a later change has no effect. The user
// pointer is looked at each time.
bool InnerSteps::AreWatched() const {
    static const bool areWanted = [] {
        const char* value = std::getenv(Listed("TYVDynTStopInternalFrames"));
        std::string text = value ? value : "";
        std::ranges::transform(text, text.begin(), [](unsigned char c) { return std::tolower(c); });
        return text == "1" || text == "true";
    }();
    const auto* solver = static_cast<const TYVDynSolver*>(solver_.GetPublicObject());
    return areWanted && solver && solver->GetUserPointer();
}

TYVDynInternalFrameObserver& InnerSteps::GetObserver() const {
    auto* solver = static_cast<TYVDynSolver*>(solver_.GetPublicObject());
    return *static_cast<TYVDynInternalFrameObserver*>(solver->GetUserPointer());
}

void InnerSteps::Begin(const Contacts& contacts) {
    contacts_ = contacts;
    BeginOwn(solver_.GetTime());
    areShown_ = true;
}

void InnerSteps::End(double time, const Contacts& contacts) {
    Stop();
    Show(time, contacts);
}

void InnerSteps::Stop() {
    areShown_ = false;
    contacts_.clear();
}

void InnerSteps::BeginOwn(double time) const {
    GetObserver().BeginInternalFrame(time, static_cast<TYVDynSolver*>(solver_.GetPublicObject()));
}

// The solver's clock stands at the shown time only while the observer is called, and is then put
// back.
void InnerSteps::Show(double time, const Contacts& contacts) const {
    const double former = solver_.GetTime();
    solver_.SetTime(time);
    solver_.GetEventManager().ShowMoment(contacts, solver_.GetOutputTimeStep(), [&] {
        GetObserver().EndInternalFrame(time, static_cast<TYVDynSolver*>(solver_.GetPublicObject()));
    });
    solver_.SetTime(former);
}
