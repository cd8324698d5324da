#pragma once

#include "Platform/Base/Bundle.h"

#include <QHash>

/// The name of something that a bundle holds, together with that bundle.
template <class Kind> struct NamedResource {
    QString name;
    const Bundle* bundle;

    bool operator==(const NamedResource&) const = default;
    friend size_t qHash(const NamedResource& resource, size_t seed = 0)
    {
        return qHashMulti(seed, resource.name, resource.bundle);
    }
};

/// `Images::NewFile()` and its like, in the generated headers BuiltinImages.h and WindowsImages.h.
using ImageResource = NamedResource<class ImageKind>;
using ColorResource = NamedResource<class ColorKind>;
