// Calls between threads and processes through the registered library: objects, callbacks, faults and lost servers.
#include "standin/com.h"
#include "standin/connection.h"
#include "standin/counts.h"
#include "standin/modules.h"
#include "standin/process.h"
#include "standin/registry.h"
#include "tests/bench.h"

#include <chrono>
#include <csignal>
#include <fstream>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr HRESULT ServerFailure = 0x80040777;
constexpr CLSID serverClass{0x5E4E4000, 1, 2, {3, 4, 5, 6, 7, 8, 9, 10}};

// Two interfaces of the library as a client sees them.
constexpr IID listenerId{0x8B34C9D1, 0xB46F, 0x11D2, {0xBA, 0x5C, 0x00, 0x10, 0x5A, 0xAA, 0xFF, 0x94}};
struct VRNInterface498 : IDispatch {
    virtual HRESULT __stdcall Op7(BSTR) = 0;
};

constexpr IID serverId{0x3182B921, 0xD042, 0x11D2, {0xBA, 0x64, 0x00, 0x10, 0x5A, 0xAA, 0xFF, 0x94}};
struct VRNInterface77 : IDispatch {
    virtual HRESULT __stdcall Op7(VARIANT, VARIANT*) = 0;
    virtual HRESULT __stdcall Op8(void**) = 0;
    virtual HRESULT __stdcall Op9(IUnknown**) = 0;
    virtual HRESULT __stdcall Op10(BSTR) = 0;
    virtual HRESULT __stdcall Op11(BSTR, BSTR, BSTR, BSTR, BSTR, VRNInterface498*, int32_t*) = 0;
    virtual HRESULT __stdcall Op12(int32_t) = 0;
    virtual HRESULT __stdcall Op13(int32_t*) = 0;
    virtual HRESULT __stdcall Op14(IUnknown**) = 0;
};

struct Server final : Object<VRNInterface77, serverId> {
    const int32_t number;

    explicit Server(int32_t number) : number(number) {}

    HRESULT __stdcall GetIDsOfNames(const IID&, const char16_t** names, uint32_t count, uint32_t,
                                    int32_t* ids) override {
        for (uint32_t i = 0; i < count; i++) ids[i] = std::char_traits<char16_t>::length(names[i]);
        return S_OK;
    }
    // Returns the argument of that number.
    HRESULT __stdcall Invoke(int32_t number, const IID&, uint32_t, uint16_t, DISPPARAMS* parameters, VARIANT* result,
                             void*, uint32_t*) override {
        CopyValue(VT_VARIANT, &parameters->rgvarg[number], result);
        return S_OK;
    }

    HRESULT __stdcall Op7(VARIANT value, VARIANT* result) override {
        CopyValue(VT_VARIANT, &value, result);
        return S_OK;
    }
    HRESULT __stdcall Op8(void**) override { return ServerFailure; }
    HRESULT __stdcall Op9(IUnknown** object) override;
    HRESULT __stdcall Op10(BSTR) override { Raise(0xC0000094); }
    HRESULT __stdcall Op11(BSTR word, BSTR, BSTR, BSTR, BSTR, VRNInterface498* listener, int32_t* answer) override {
        if (!word) _exit(1);
        *answer = number;
        return listener->Op7(word);
    }
    HRESULT __stdcall Op12(int32_t) override { return S_OK; }
    HRESULT __stdcall Op13(int32_t* outstanding) override {
        *outstanding = counts.Outstanding();
        return S_OK;
    }
    HRESULT __stdcall Op14(IUnknown** object) override {
        AddRef();
        *object = *this;
        return S_OK;
    }
};
Server mainObject(1), otherObject(2);

HRESULT __stdcall Server::Op9(IUnknown** object) {
    otherObject.AddRef();
    *object = otherObject;
    return S_OK;
}

struct Listener final : Object<VRNInterface498, listenerId> {
    std::u16string heard;
    VRNInterface77* server = nullptr;
    HRESULT result = S_OK;

    HRESULT __stdcall Op7(BSTR word) override {
        heard.append(word);
        int32_t outstanding;
        if (server) result = server->Op13(&outstanding);
        if (heard == u"fault") Raise(0xC0000094);
        return result;
    }
};

// ---- The server: this program once more, or a thread of it

void Offer() { ASSERT_EQ(RegisterClassObject(serverClass, mainObject), S_OK); }

bool Eventually(const std::function<bool()>& condition) {
    for (int i = 0; i < 1000; i++) {
        ServeWaitingCalls();
        if (condition()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return false;
}

// ---- The registered library

class Com : public LibraryTest {
protected:
    // Other threads and processes give things back in their own time.
    void TearDown() override {
        Eventually([&] { return counts.Outstanding() == outstanding; });
        LibraryTest::TearDown();
    }
};

TEST_F(Com, RegistersEveryInterfaceAndRemovesItAgain) {
    std::string factory = RegistryKey("class", *Info().factory);
    for (const Interface& interface : Interfaces())
        ASSERT_EQ(ReadRegistry(RegistryKey("interface", interface.iid)), interface.name + ", " + factory);
    EXPECT_TRUE(ReadRegistry(factory).ends_with(".dll"));

    WriteRegistry({{"interface of another", "stays"}});
    EXPECT_EQ(CallExport(libraryPath, "DllUnregisterServer"), S_OK);
    std::ifstream file(RegistryPath());
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), "interface of another = stays\n");
    IPSFactoryBuffer* none;
    EXPECT_EQ(FindFactory(serverId, &none), REGDB_E_IIDNOTREG);
}

TEST_F(Com, ReportsARegistryThatCannotBeWritten) {
    SetRegistry("/");
    EXPECT_EQ(CallExport(libraryPath, "DllRegisterServer"), SELFREG_E_CLASS);
    EXPECT_EQ(CallExport(libraryPath, "DllUnregisterServer"), SELFREG_E_CLASS);
}

TEST_F(Com, StubsOfBothFormsTellTheReferencesThatAreLeft) {
    for (const char* name : {"VRNInterface77", "VRNInterface7"}) {
        Bench bench(InterfaceNamed(name));
        bench.stub->AddRef();
        bench.stub->AddRef();
        void* release = static_cast<IUnknown*>(*bench.stub)->lpVtbl[2];
        for (uint32_t left : {2, 1}) EXPECT_EQ(CallLibrary(release, bench.stub), left) << name;
    }
}

TEST_F(Com, MayUnloadTheLibraryOnceNothingOfItIsInUse) {
    EXPECT_EQ(CallExport(libraryPath, "DllCanUnloadNow"), S_OK);
    IPSFactoryBuffer* factory;
    IRpcStubBuffer* stub;
    IRpcProxyBuffer* proxy;
    void* pointer;
    ASSERT_EQ(FindFactory(serverId, &factory), S_OK);
    EXPECT_EQ(CallExport(libraryPath, "DllCanUnloadNow"), S_FALSE);
    ASSERT_EQ(factory->CreateStub(serverId, mainObject, &stub), S_OK);
    ASSERT_EQ(factory->CreateProxy(nullptr, serverId, &proxy, &pointer), S_OK);
    factory->Release();
    EXPECT_EQ(CallExport(libraryPath, "DllCanUnloadNow"), S_FALSE);
    stub->Release();
    EXPECT_EQ(CallExport(libraryPath, "DllCanUnloadNow"), S_FALSE);
    Release(static_cast<IUnknown*>(pointer));
    proxy->Release();
    EXPECT_EQ(CallExport(libraryPath, "DllCanUnloadNow"), S_OK);
    EXPECT_EQ(mainObject.references, 1u);
}

TEST_F(Com, ServesNoOtherUser) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can act as another user";
    AcceptConnections();
    for (uid_t user : {0, 65534}) {
        std::shared_ptr<Connection> connection;
        std::thread([&] {
            ASSERT_EQ(syscall(SYS_setresuid32, -1, user, -1), 0);  // seteuid would change every thread
            connection = ConnectTo(ThisProcess());
        }).join();
        ASSERT_TRUE(connection);
        Export object = ExportObject(reinterpret_cast<IUnknown*>(new AnyObject(IID_IUnknown)));
        PendingCall hold;
        connection->SendCall({{.kind = Kind::Hold, .object = object->number}}, &hold);
        hold.caller->WaitFor(hold.isFinished);
        EXPECT_EQ(hold.reply.status == S_OK, user == 0) << user;
        connection->Send({{.kind = Kind::Release, .object = object->number}});
        ReleaseExport(object);
        EXPECT_TRUE(Eventually([] { return AnyObject::alive == 0; }));
    }
}

// ---- Calls

enum class Place { Thread, Process };

class Calls : public Com, public testing::WithParamInterface<Place> {
protected:
    std::unique_ptr<ServingThread> thread;
    pid_t process = 0;
    VRNInterface77* server = nullptr;
    int32_t outstandingThere = 0;
    Listener listener;

    void SetUp() override {
        Com::SetUp();
        ASSERT_NO_FATAL_FAILURE(Start());
        ASSERT_EQ(server->Op13(&outstandingThere), S_OK);
    }

    void Start() {
        if (GetParam() == Place::Thread) {
            thread = std::make_unique<ServingThread>(Offer);
        } else {
            process = StartServerProcess();
        }
        auto pointer = reinterpret_cast<void**>(&server);
        ASSERT_TRUE(Eventually([=] { return GetClassObject(serverClass, serverId, pointer) == S_OK; }));
    }

    void TearDown() override {
        if (server) {
            int32_t left = 0;
            EXPECT_TRUE(Eventually([&] { return server->Op13(&left) == S_OK && left == outstandingThere; })) << left;
            server->Release();
        }
        EXPECT_TRUE(Eventually([&] { return listener.references == 1; }));
        RevokeClassObject(serverClass);
        thread.reset();
        if (process) kill(process, SIGKILL);
        if (process) waitpid(process, nullptr, 0);
        Com::TearDown();
    }

    HRESULT Say(VRNInterface77* object, const char16_t* word, int32_t* answer, Listener* hearer = nullptr) {
        BSTR string = word ? MakeString(word) : nullptr;
        if (!hearer) hearer = &listener;
        HRESULT result = object->Op11(string, nullptr, nullptr, nullptr, nullptr, hearer, answer);
        FreeValue(VT_BSTR, &string);
        return result;
    }

    void ExpectEcho(VARIANT value) {
        VARIANT back = {};
        EXPECT_EQ(server->Op7(value, &back), S_OK);
        EXPECT_TRUE(SameValue(VT_VARIANT, &value, &back));
        FreeValue(VT_VARIANT, &back);
    }

    VRNInterface77* GetOtherObject() {
        IUnknown* returned;
        void* other;
        EXPECT_EQ(server->Op9(&returned), S_OK);
        EXPECT_EQ(QueryInterface(returned, serverId, &other), S_OK);
        Release(returned);
        return static_cast<VRNInterface77*>(other);
    }
};
INSTANTIATE_TEST_SUITE_P(Between, Calls, testing::Values(Place::Thread, Place::Process),
                         [](const auto& place) { return place.param == Place::Thread ? "Threads" : "Processes"; });

TEST_P(Calls, ReachTheObjectThatACallReturned) {
    VRNInterface77* other = GetOtherObject();
    void* none;
    EXPECT_EQ(other->QueryInterface(listenerId, &none), E_NOINTERFACE);
    int32_t answer = 0;
    EXPECT_EQ(Say(other, u"word", &answer), S_OK);
    EXPECT_EQ(answer, 2);
    other->Release();
}

TEST_P(Calls, KeepTheIdentityOfObjects) {
    IUnknown* returned;
    ASSERT_EQ(server->Op14(&returned), S_OK);
    void* identity;
    ASSERT_EQ(server->QueryInterface(IID_IUnknown, &identity), S_OK);
    EXPECT_EQ(identity, returned);
    Release(returned);
    Release(returned);
    ExpectEcho(MakeVariant(VT_UNKNOWN, &listener));
}

TEST_P(Calls, ServeTheObjectsOfAClientThatWaits) {
    listener.server = server;
    int32_t answer = 0;
    EXPECT_EQ(Say(server, u"word", &answer), S_OK);
    EXPECT_EQ(answer, 1);
    EXPECT_EQ(listener.heard, u"word");
}

TEST_P(Calls, ReportAnExceptionWhereTheObjectWasCalled) {
    int32_t answer = 0;
    EXPECT_EQ(server->Op10(nullptr), RPC_E_SERVERFAULT);
    EXPECT_EQ(Say(server, u"fault", &answer), RPC_E_SERVERFAULT);
    EXPECT_EQ(answer, 1);
}

TEST_P(Calls, ReachAnObjectByName) {
    const char16_t* names[] = {u"Three", u"Eight"};
    int32_t ids[2] = {};
    EXPECT_EQ(server->GetIDsOfNames({}, names, 2, 0, ids), S_OK);
    EXPECT_EQ(ids[1], 5);

    VARIANT arguments[] = {MakeVariant(VT_I4, 6), MakeVariant(VT_BSTR, MakeString(u"echo"))}, result = {};
    DISPPARAMS parameters{arguments, nullptr, 2, 0};
    EXPECT_EQ(server->Invoke(1, {}, 0, 1, &parameters, &result, nullptr, nullptr), S_OK);
    EXPECT_TRUE(SameValue(VT_VARIANT, &arguments[1], &result));
    FreeValue(VT_VARIANT, &arguments[1]);
    FreeValue(VT_VARIANT, &result);
}

TEST_P(Calls, OfManyThreadsAtOnceGetTheirOwnAnswers) {
    auto converse = [this](char16_t letter) {
        PrepareThread();
        Listener hearer;
        hearer.server = server;
        for (size_t length = 1; length <= 50; length++) {
            std::u16string word(length, letter);
            VARIANT value = MakeVariant(VT_BSTR, MakeString(word));
            ExpectEcho(value);
            FreeValue(VT_VARIANT, &value);
            ExpectEcho(MakeVariant(VT_UNKNOWN, &hearer));

            VRNInterface77* other = GetOtherObject();
            int32_t answer = 0;
            hearer.heard.clear();
            EXPECT_EQ(Say(other, word.c_str(), &answer, &hearer), S_OK);
            EXPECT_EQ(answer, 2);
            EXPECT_EQ(hearer.heard, word);
            other->Release();
        }
        EXPECT_TRUE(Eventually([&] { return hearer.references == 1; }));
    };
    std::vector<std::thread> threads;
    for (char16_t letter : std::u16string_view(u"abcdefgh")) threads.emplace_back(converse, letter);
    for (std::thread& thread : threads) thread.join();
}

class CallsToAProcess : public Calls {};
INSTANTIATE_TEST_SUITE_P(Lost, CallsToAProcess, testing::Values(Place::Process));

TEST_P(CallsToAProcess, FailUntilTheServerIsBack) {
    int32_t answer = 0;
    EXPECT_EQ(Say(server, nullptr, &answer), RPC_E_DISCONNECTED);
    EXPECT_EQ(Say(server, u"word", &answer), RPC_SERVER_UNAVAILABLE);
    server->Release();
    waitpid(process, nullptr, 0);
    Start();
    EXPECT_EQ(Say(server, u"word", &answer), S_OK);
    EXPECT_EQ(answer, 1);
}

}  // namespace

void ServeTest() {
    PrepareThread();
    Offer();
    ServeCalls();
}
