// The demonstration: a client process calls the objects of a server process through VOZEZ.dll.
#include "standin/automation.h"
#include "standin/com.h"
#include "standin/modules.h"
#include "standin/process.h"
#include "standin/registry.h"

#include <cstdio>
#include <stdexcept>
#include <string>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr char library[] = "build/VOZEZ.dll";
constexpr CLSID stationClass{0x5E4E4000, 0xDE, 0x40, {1, 2, 3, 4, 5, 6, 7, 8}};
constexpr HRESULT E_INVALIDARG = HRESULT(0x80070057);

// ---- Two interfaces of the library, written down for C++

constexpr IID readingsId{0x1771DE40, 0x2BCB, 0x11D2, {0x9D, 0xE5, 0x00, 0x10, 0x4B, 0xD1, 0x90, 0xD5}};
struct VRNInterface137 : IDispatch {
    virtual HRESULT __stdcall Op7(VARIANT, VARIANT*) = 0;
    virtual HRESULT __stdcall Op8(int32_t*) = 0;
    virtual HRESULT __stdcall Op9(IUnknown**) = 0;
    virtual HRESULT __stdcall Op10(IUnknown**) = 0;
    virtual HRESULT __stdcall Op11(IUnknown**) = 0;
    virtual HRESULT __stdcall Op12(BSTR, int32_t, BSTR*, int32_t*, int16_t*) = 0;
    virtual HRESULT __stdcall Op13(BSTR, int32_t*) = 0;
};

constexpr IID stationId{0xBBB65B91, 0x6DFC, 0x11D2, {0x80, 0xB2, 0x00, 0x80, 0x5F, 0xCD, 0xE6, 0x25}};
struct VRNInterface332 : IDispatch {
    virtual HRESULT __stdcall Op7(VRNInterface137**) = 0;
    virtual HRESULT __stdcall Op8(int16_t*) = 0;
    virtual HRESULT __stdcall Op9(int16_t) = 0;
    virtual HRESULT __stdcall Op10(BSTR*) = 0;
    virtual HRESULT __stdcall Op11(BSTR) = 0;
    virtual HRESULT __stdcall Op12(int16_t*) = 0;
    virtual HRESULT __stdcall Op13(int16_t) = 0;
    virtual HRESULT __stdcall Op14(IUnknown**) = 0;
};

// ---- The server: a weather station with a name, a height and readings by day

struct Readings final : Object<VRNInterface137, readingsId> {
    HRESULT __stdcall Op7(VARIANT day, VARIANT* temperature) override {
        VARIANT monday = MakeVariant(VT_BSTR, MakeString(u"Monday"));
        bool isMonday = SameValue(VT_VARIANT, &day, &monday);
        FreeValue(VT_VARIANT, &monday);
        if (!isMonday) return E_INVALIDARG;
        *temperature = MakeVariant(VT_R8, 21.5);
        return S_OK;
    }
    HRESULT __stdcall Op8(int32_t*) override { return E_NOTIMPL; }
    HRESULT __stdcall Op9(IUnknown**) override { return E_NOTIMPL; }
    HRESULT __stdcall Op10(IUnknown**) override { return E_NOTIMPL; }
    HRESULT __stdcall Op11(IUnknown**) override { return E_NOTIMPL; }
    HRESULT __stdcall Op12(BSTR, int32_t, BSTR*, int32_t*, int16_t*) override { return E_NOTIMPL; }
    HRESULT __stdcall Op13(BSTR, int32_t*) override { return E_NOTIMPL; }
};

struct Station final : Object<VRNInterface332, stationId> {
    Readings readings;
    int16_t height = 0;
    BSTR name = nullptr;

    HRESULT __stdcall Op7(VRNInterface137** result) override {
        readings.AddRef();
        *result = &readings;
        return S_OK;
    }
    HRESULT __stdcall Op8(int16_t* result) override {
        *result = height;
        return S_OK;
    }
    HRESULT __stdcall Op9(int16_t value) override {
        height = value;
        return S_OK;
    }
    HRESULT __stdcall Op10(BSTR* result) override {
        CopyValue(VT_BSTR, &name, result);
        return S_OK;
    }
    HRESULT __stdcall Op11(BSTR value) override {
        FreeValue(VT_BSTR, &name);
        CopyValue(VT_BSTR, &value, &name);
        return S_OK;
    }
    HRESULT __stdcall Op12(int16_t*) override { return E_NOTIMPL; }
    HRESULT __stdcall Op13(int16_t) override { _exit(1); }
    HRESULT __stdcall Op14(IUnknown**) override { return E_NOTIMPL; }
};

void Serve() {
    static Station station;
    RegisterClassObject(stationClass, station);
    ServeCalls();
}

// ---- The client

VRNInterface332* FindStation() {
    void* station = nullptr;
    for (int i = 0; i < 500 && GetClassObject(stationClass, stationId, &station) != S_OK; i++) usleep(10'000);
    if (!station) throw std::runtime_error("the server process does not answer");
    return static_cast<VRNInterface332*>(station);
}

std::string Text(BSTR string) {
    std::u16string_view characters(string, StringLength(string) / 2);
    return "\"" + std::string(characters.begin(), characters.end()) + "\"";
}

void Tell(const char* call, const std::string& sent, HRESULT result, const std::string& returned,
          const char* meaningOfFailure = "") {
    static int number;
    printf("%d. %s\n   sent:      %s\n   came back: ", ++number, call, sent.c_str());
    if (result == S_OK)
        printf("%s\n\n", returned.c_str());
    else
        printf("the failure 0x%08X%s\n\n", result, meaningOfFailure);
}

void CallReadings(VRNInterface137* readings) {
    VARIANT day = MakeVariant(VT_BSTR, MakeString(u"Monday")), temperature = {};
    HRESULT result = readings->Op7(day, &temperature);
    double degrees;
    memcpy(&degrees, &temperature.value, sizeof degrees);
    Tell("VRNInterface137, operation 7, on the returned object: the temperature of a day",
         "a VARIANT with the string " + Text(static_cast<BSTR>(day.byref)), result,
         "a VARIANT with the number " + std::to_string(degrees));
    FreeValue(VT_VARIANT, &day);

    day = MakeVariant(VT_BSTR, MakeString(u"Someday"));
    result = readings->Op7(day, &temperature);
    Tell("The same for a day that the server does not know",
         "a VARIANT with the string " + Text(static_cast<BSTR>(day.byref)), result, "success",
         ", as the server returned it");
    FreeValue(VT_VARIANT, &day);
}

void CallStation(VRNInterface332* station) {
    HRESULT result = station->Op9(1742);
    Tell("VRNInterface332, operation 9: set the station's height", "the short 1742", result, "success");
    int16_t height = 0;
    result = station->Op8(&height);
    Tell("VRNInterface332, operation 8: read the height", "nothing", result, "the short " + std::to_string(height));

    BSTR name = MakeString(u"North Ridge");
    result = station->Op11(name);
    Tell("VRNInterface332, operation 11: set the station's name", "the string " + Text(name), result, "success");
    FreeValue(VT_BSTR, &name);
    result = station->Op10(&name);
    Tell("VRNInterface332, operation 10: read the name", "nothing", result, "the string " + Text(name));
    FreeValue(VT_BSTR, &name);

    VRNInterface137* readings = nullptr;
    result = station->Op7(&readings);
    Tell("VRNInterface332, operation 7: get the station's readings, an object of their own", "nothing", result,
         "a VRNInterface137; the object stays in the server, the client holds a proxy");
    CallReadings(readings);
    readings->Release();

    result = station->Op13(0);
    Tell("VRNInterface332, operation 13: the server process dies in the middle of the call", "the short 0", result,
         "success", ", which tells that the server is gone");
    result = station->Op8(&height);
    Tell("VRNInterface332, operation 8, once more", "nothing", result, "success", ", at once");
}

void Demonstrate() {
    NewRegistry();
    if (CallExport(library, "DllRegisterServer") != S_OK) throw std::runtime_error("the library cannot be registered");
    printf("%s is registered: calls of its interfaces now go through it.\n", library);

    pid_t server = StartServerProcess();
    printf("Process %d serves a weather station. Process %d, the client, calls it.\n\n", server, getpid());
    VRNInterface332* station = FindStation();
    CallStation(station);
    station->Release();
    waitpid(server, nullptr, 0);
}

}  // namespace

int main(int count, char**) {
    if (count > 1) {
        fprintf(stderr, "The demonstration takes no arguments: run 'make demo'.\n");
        return 2;
    }
    try {
        PrepareThread();
        JoinClient() ? Serve() : Demonstrate();
    } catch (const std::runtime_error& fault) {
        fprintf(stderr, "%s\n", fault.what());
        return 1;
    }
}
