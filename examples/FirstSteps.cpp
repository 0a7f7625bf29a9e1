// A host program: makes a shape and a formula over it, and gives everything back.

#include <TYVDynamics/TYVDynamics.h>

#include <cstdio>

int main() {
    VEQMemAllocator* allocator = TYVDynCreateMemAllocator(TYVDynMemAllocatorType_Heap, nullptr);
    int error = 0;
    TYVDynFactory* factory = TYVDynCreateFactory(allocator, GetTYVDynInterfaceLevel(), &error);
    if (!factory) return 1;

    TYVDynSphere* ball = factory->CreateSphere(/*radius*/ 0.1);

    VEQKJFactory formulas;
    VEQKJVariable* r = formulas.CreateVariable();
    r->SetName("r");
    VEQKJExpression* cube = formulas.CreatePower(r, formulas.CreateRealConstant(3.0));
    VEQKJExpression* volume = formulas.CreateProduct(formulas.CreateRealConstant(4.18879), cube);
    r->SetValue(ball->GetRadius());
    std::printf("A ball of radius %g m has a volume of %.3g m^3 and a surface of %.3g m^2.\n", ball->GetRadius(),
                volume->Eval(), volume->Differentiate(r)->Eval());

    factory->Release(ball);
    TYVDynRemoveFactory(factory);
    TYVDynRemoveMemAllocator(allocator);
}
