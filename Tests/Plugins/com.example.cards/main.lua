local Cards = Plugin:extend()

-- Topics with their cards; each line of a card is a command and what it does.
local topics = {
    { title = "files", cards = {
        { id = "find", lines = { { "find . -name '*.txt'", "findByName" }, { "find . -size +100M", "findLarge" } } },
        { id = "archive", lines = { { "tar caf a.tar.zst folder", "pack" }, { "tar xf a.tar.zst", "unpack" } } },
    } },
    { title = "text", cards = {
        { id = "lines", lines = { { "wc -l notes.txt", "count" }, { "sort -u notes.txt", "sort" } } },
    } },
}
local translate = app.i18n.t

local function cardOf(id)
    for _, topic in ipairs(topics) do
        for _, card in ipairs(topic.cards) do
            if card.id == id then return card end
        end
    end
end

local function page(card)
    local rows = {}
    for _, line in ipairs(card.lines) do
        rows[#rows + 1] = ("<dt><code>%s</code><dd>%s"):format(line[1], translate(line[2]))
    end
    return "<!doctype html><meta charset=utf-8><style>:root { color-scheme: light dark }"
        .. " body { font: 14px sans-serif; margin: 20px } dd { margin: 4px 0 14px }</style><dl>"
        .. table.concat(rows) .. "</dl>"
end

-- Here and not in init: the user may first be asked for permission.
function Cards:onLoad()
    self.open = {}
    self.item = assert(app.statusbar.create { icon = "sf:bookmark", tooltip = translate("name") })
    self:update()
end

function Cards:update()
    local menu, count = {}, 0
    for _, topic in ipairs(topics) do
        local children = {}
        for _, card in ipairs(topic.cards) do
            local isOpen = self.open[card.id] ~= nil
            count = count + (isOpen and 1 or 0)
            children[#children + 1] = { id = card.id, title = translate(card.id), checked = isOpen }
        end
        menu[#menu + 1] = { title = translate(topic.title), children = children }
    end
    menu[#menu + 1] = { separator = true }
    menu[#menu + 1] = { id = "search", title = translate("search"), icon = "sf:magnifyingglass" }
    self.item:setMenu(menu, function(id) self:choose(id) end)
    app.dock.setBadge(count > 0 and count or "")
end

function Cards:choose(id)
    if id == "search" then return self:search() end
    if self.open[id] then
        self.open[id]:close()
    else
        self:show(id)
    end
end

function Cards:show(id)
    local window
    window = assert(app.webview.open {
        title = translate(id),
        html = page(cardOf(id)),
        width = 420,
        height = 220,
        onClose = function()
            -- Another one may have taken its place.
            if self.open[id] == window then self.open[id] = nil end
            self:update()
        end,
    })
    self.open[id] = window
    self:update()
end

function Cards:search()
    local cards = {}
    for _, topic in ipairs(topics) do
        for _, card in ipairs(topic.cards) do
            cards[#cards + 1] = { id = card.id, text = translate(card.id), subText = translate(topic.title) }
        end
    end
    local card = app.chooser.show(cards, { title = translate("name") })
    if not card then return end
    -- An open one may lie behind other windows, so it opens anew.
    if self.open[card.id] then self.open[card.id]:close() end
    self:show(card.id)
end

return Cards
