// Lets a std::unique_ptr hold an object of a C library: std::unique_ptr<EVP_PKEY, FreedBy<EVP_PKEY_free>>.
#pragma once

template <auto function>
struct FreedBy {
    template <class T>
    void operator()(T* object) const {
        function(object);
    }
};
