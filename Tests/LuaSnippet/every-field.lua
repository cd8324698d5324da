-- Every type of field in one form. OK prints the values, Cancel prints null.
return app.dialog.form {
    title = "Every Field",
    width = 520,
    maxHeight = 640,
    fields = {
        { type = "label", text = "Tab moves on, Return presses OK and Escape presses Cancel." },
        { type = "text", id = "name", label = "Name" },
        { type = "password", id = "password", label = "Password" },
        { type = "secure", id = "pin", label = "PIN" },
        { type = "number", id = "price", label = "Price", default = 12.5 },
        { type = "stepper", id = "copies", label = "Copies", min = 1, max = 20, default = 2 },
        { type = "slider", id = "quality", label = "Quality", min = 0, max = 1, default = 0.8 },
        { type = "separator" },
        { type = "select", id = "size", label = "Size", options = { "A3", "A4", "A5" }, default = "A4" },
        { type = "checkbox", id = "color", label = "In colour, even where it takes longer", default = true },
        { type = "color", id = "background", label = "Background", default = "#3366CC" },
        { type = "date", id = "due", label = "Due", default = "2030-01-31" },
        { type = "textarea", id = "notes", label = "Notes", placeholder = "Anything else" },
        { type = "file", id = "cover", label = "Cover" },
        { type = "folder", id = "target", label = "Target folder" },
        { type = "dropzone", id = "pages", label = "Pages" },
    },
}
