// The part of a server object that is the same for every interface on IDispatch.
#pragma once
#include "standin/runtime.h"
#include <atomic>

constexpr HRESULT E_NOTIMPL = HRESULT(0x80004001);

// Derives from an interface written as a class of stdcall operations. Lives as long as its owner, who can tell from the
// count whether clients still refer to it.
template <typename Interface, const IID& iid>
struct Object : Interface {
    std::atomic<uint32_t> references = 1;

    HRESULT __stdcall QueryInterface(const IID& wanted, void** pointer) override {
        const bool isKnown = SameId(wanted, iid) || SameId(wanted, IID_IDispatch) || SameId(wanted, IID_IUnknown);
        *pointer = isKnown ? this : nullptr;
        if (!isKnown) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    uint32_t __stdcall AddRef() override { return ++references; }
    uint32_t __stdcall Release() override { return --references; }

    HRESULT __stdcall GetTypeInfoCount(uint32_t*) override { return E_NOTIMPL; }
    HRESULT __stdcall GetTypeInfo(uint32_t, uint32_t, void**) override { return E_NOTIMPL; }
    HRESULT __stdcall GetIDsOfNames(const IID&, const char16_t**, uint32_t, uint32_t, int32_t*) override {
        return E_NOTIMPL;
    }
    HRESULT __stdcall Invoke(int32_t, const IID&, uint32_t, uint16_t, DISPPARAMS*, VARIANT*, void*, uint32_t*) override {
        return E_NOTIMPL;
    }
};
