---@meta

---For which files an entry was chosen, and folders of the plugin. No permission needed.
---@class app.context
app.context = {}

---All that is selected, as in `context.selectedFiles` of the entry's function. The callbacks of a form, progress panel or page that the function has opened get the same, and so do its tasks in `app.thread`. For all that comes later, such as timers, take it at once: another entry, or the next look at the panel's menu, replaces it.
---```lua
---for _, path in ipairs(app.context.selectedFiles()) do app.log.info(path) end
---```
---@return string[] paths files and folders; empty from the panel's menu, and on the empty space of a folder
function app.context.selectedFiles() end

---The folder that the file manager showed.
---```lua
---app.log.info(app.context.currentDirectory())
---```
---@return string path `""` from the panel's menu
function app.context.currentDirectory() end

---The folder with all installed plugins.
---```lua
---app.log.info(app.context.pluginsDirectory())
---```
---@return string path
function app.context.pluginsDirectory() end

---The plugin's own folder, with `plugin.json`. **An update replaces it**, so keep files of your own in `dataDirectory`.
---```lua
---local template = app.context.pluginDirectory() .. "/template.txt"
---```
---@return string path
function app.context.pluginDirectory() end

---A folder for the plugin's own files. Updates leave it alone, the removal of the plugin deletes it. Backups take it along to computers where its path is another one, so store names of what is in it, not paths. `settings.json` in it belongs to `app.settings`.
---```lua
---local notes = app.context.dataDirectory() .. "/notes.txt"
---```
---@return string path
function app.context.dataDirectory() end
