#include "Platform/Images/PdfBuilder.h"

#include "Platform/Images/PdfContents.h"

#include <map>
#include <numeric>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFAcroFormDocumentHelper.hh>
#include <qpdf/QPDFNameTreeObjectHelper.hh>
#include <qpdf/QPDFPageObjectHelper.hh>
#include <set>

namespace {

using Object = QPDFObjectHandle;

std::vector<Object> itemsOf(Object list)
{
    return list.isArray() ? list.getArrayAsVector() : std::vector<Object>();
}

std::vector<Object> annotationsOf(Object page)
{
    auto dictionaries = itemsOf(page.getKey("/Annots"));
    std::erase_if(dictionaries, [](Object& annotation) { return !annotation.isDictionary(); });
    return dictionaries;
}

/// The links between the pages of one document. They name a page by its object, or by a name that
/// the document explains, and copies know neither.
class PageLinks {
public:
    explicit PageLinks(QPDF& source)
        : m_source(source)
    {
    }

    /// Before the page is copied: its links get numbers, which come along.
    void number(Object page)
    {
        for (auto& annotation : annotationsOf(page)) {
            annotation.removeKey(numberKey);
            auto target = targetOf(annotation);
            if (!target.isArray() || target.getArrayNItems() == 0)
                continue;
            annotation.replaceKey(numberKey, Object::newInteger(std::ssize(m_targets)));
            m_targets.push_back(target.getArrayAsVector());
        }
    }

    /// Of several copies the first is the one that links lead to.
    void addCopy(Object page, const Object& copy)
    {
        m_copies.try_emplace(page.getObjGen(), copy);
        m_newPages.push_back(copy);
    }

    /// When all pages are copied.
    void join()
    {
        for (const auto& page : m_newPages) {
            for (auto& annotation : annotationsOf(page)) {
                auto number = annotation.getKey(numberKey);
                if (!number.isInteger())
                    continue;
                annotation.removeKey(numberKey);
                lead(annotation, m_targets.at(size_t(number.getIntValue())));
            }
        }
    }

private:
    static constexpr auto numberKey = "/TevoltaLink";

    /// A page and the part of it to show; null for what leads elsewhere.
    Object targetOf(Object annotation) const
    {
        auto target = annotation.getKey("/Dest");
        auto action = annotation.getKey("/A");
        if (action.isDictionary() && action.getKey("/S").isNameAndEquals("/GoTo"))
            target = action.getKey("/D");
        if (target.isName() || target.isString())
            target = meaningOf(target);
        return target.isDictionary() ? target.getKey("/D") : target;
    }

    Object meaningOf(Object name) const
    {
        const auto within = [](Object table, const std::string& key) {
            return table.isDictionary() ? table.getKey(key) : Object::newNull();
        };
        if (name.isName())
            return within(m_source.getRoot().getKey("/Dests"), name.getName());
        auto names = within(m_source.getRoot().getKey("/Names"), "/Dests");
        auto meaning = Object::newNull();
        try {
            if (names.isDictionary())
                QPDFNameTreeObjectHelper(names, m_source).findObject(name.getUTF8Value(), meaning);
        } catch (const std::exception&) {
            // A damaged list of names costs its links only.
        }
        return meaning;
    }

    void lead(Object annotation, std::vector<Object> target) const
    {
        const auto page = m_copies.find(target.front().getObjGen());
        if (page == m_copies.end())
            return;
        auto newTarget = Object::newArray();
        newTarget.appendItem(page->second);
        for (size_t index = 1; index < target.size(); ++index) {
            // Numbers and names.
            if (auto& part = target[index]; part.isScalar())
                newTarget.appendItem(Object::parse(part.unparseResolved()));
        }
        auto action = annotation.getKey("/A");
        if (!action.isDictionary()) {
            annotation.replaceKey("/Dest", newTarget);
            return;
        }
        auto newAction = action.shallowCopy();
        newAction.replaceKey("/D", newTarget);
        annotation.replaceKey("/A", newAction);
    }

    QPDF& m_source;
    std::vector<std::vector<Object>> m_targets;
    std::map<QPDFObjGen, Object> m_copies;
    std::vector<Object> m_newPages;
};

/// Those that can't be seen when the document opens.
std::vector<Object> hiddenLayers(Object layers)
{
    auto settings = layers.getKey("/D");
    if (!settings.getKey("/BaseState").isNameAndEquals("/OFF"))
        return itemsOf(settings.getKey("/OFF"));
    std::set<QPDFObjGen> shown;
    for (const auto& layer : itemsOf(settings.getKey("/ON")))
        shown.insert(layer.getObjGen());
    auto hidden = itemsOf(layers.getKey("/OCGs"));
    std::erase_if(hidden, [&](const Object& layer) { return shown.contains(layer.getObjGen()); });
    return hidden;
}

void append(Object dictionary, const char* key, const std::vector<Object>& items)
{
    if (!dictionary.hasKey(key))
        dictionary.replaceKey(key, Object::newArray());
    auto list = dictionary.getKey(key);
    for (const auto& item : items)
        list.appendItem(item);
}

/// The pages name their layers, but only the document knows which of them are hidden.
void addLayers(QPDF& contents, QPDF& source)
{
    auto sourceLayers = source.getRoot().getKey("/OCProperties");
    if (!sourceLayers.isDictionary() || !sourceLayers.getKey("/D").isDictionary())
        return;
    auto added = contents.copyForeignObject(source.makeIndirectObject(sourceLayers));
    auto root = contents.getRoot();
    if (!root.hasKey("/OCProperties"))
        root.replaceKey("/OCProperties", Object::parse("<< /OCGs [] /D << >> >>"));
    auto layers = root.getKey("/OCProperties");
    append(layers, "/OCGs", itemsOf(added.getKey("/OCGs")));
    auto settings = layers.getKey("/D");
    append(settings, "/OFF", hiddenLayers(added));
    for (const auto* key : { "/Order", "/AS", "/RBGroups", "/Locked" })
        append(settings, key, itemsOf(added.getKey("/D").getKey(key)));
}

}

PdfBuilder::PdfBuilder()
    : m_contents(std::make_shared<QPDF>())
{
    m_contents->setSuppressWarnings(true);
    m_contents->emptyPDF();
}

void PdfBuilder::add(const PdfDocument& document)
{
    QList<int> pages(document.pageCount());
    std::iota(pages.begin(), pages.end(), 1);
    add(document, pages);
}

void PdfBuilder::add(const PdfDocument& document, const QList<int>& pages)
{
    m_sources.push_back(document);
    auto& source = document.contents();
    const auto& sourcePages = source.getAllPages();
    QPDFAcroFormDocumentHelper sourceForms(source);
    QPDFAcroFormDocumentHelper forms(*m_contents);
    PageLinks links(source);
    for (const int number : std::set(pages.begin(), pages.end()))
        links.number(sourcePages.at(size_t(number - 1)));
    for (const int number : pages) {
        auto page = sourcePages.at(size_t(number - 1));
        // Pages often share one list of all pictures, and each would bring all of them.
        QPDFPageObjectHelper(page).removeUnreferencedResources();
        m_contents->addPage(page, false);
        const auto& copy = m_contents->getAllPages().back();
        forms.fixCopiedAnnotations(copy, page, sourceForms);
        links.addCopy(page, copy);
    }
    links.join();
    addLayers(*m_contents, source);
    // Some documents leave it to the reader to draw what has been written into the fields.
    if (sourceForms.getNeedAppearances())
        forms.setNeedAppearances(true);
}

QByteArray PdfBuilder::bytes() { return writtenPdf(*m_contents); }
