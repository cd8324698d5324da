---@meta

---Pages of PDFs. Permission: `pdf`.
---
---Pages count from 1. Several are a text, `"1,3-5"`; those that the document doesn't have are left out, and so is what isn't written like that, such as `3-`. Existing files are replaced.
---
---`split` and `toImages` write files that end in the number of their page. **`app.file.glob` answers `a_page10` before `a_page2`**, so count from 1 to `app.pdf.info(path).pageCount` to take them in their order.
---
---New documents have no bookmarks, title or author, and no attached files, such as the data of an electronic invoice: **keep the old ones** where people need these.
---
---Commands in `app.shell.execute` do what is missing here: `img2pdf` makes a PDF of pictures, `libreoffice --headless --writer --convert-to pdf --outdir "$FOLDER" "$PAGE"` one of a web page such as a report (**without `--writer` headings are lost**), `qpdf --rotate=+90` turns pages, `qpdf --password-file=<(echo "$KEY") --decrypt` opens locked ones with the `KEY` in `env`, and `pdfdetach -saveall` takes attached files out. Their Debian packages are `img2pdf`, `libreoffice-writer`, `qpdf` and `poppler-utils`.
---@class app.pdf
app.pdf = {}

---@class app.pdf.Info
---@field pageCount integer
---@field title? string
---@field author? string
---@field subject? string
---@field creator? string the program that it was written with
---@field keywords? string[] only where the file holds a list; most hold one text, which is left out

---```lua
---app.pdf.info(document) --> { pageCount = 1 }
---```
---@param path string
---@return app.pdf.Info? info
---@return Failure? failure
function app.pdf.info(path) end

---The text of one page or of all. Scanned pages have none: turn them into pictures for `app.ocr.recognize`. What people have filled into a form, or typed on a page, stands behind the page's own text; ticks don't.
---```lua
---app.pdf.getText(document, 1) --> ""
---```
---@param path string
---@param page? integer|string **one page**; all unless given, and for several such as `"1-3"`
---@return string? text
---@return Failure? failure also beside the text of damaged pages, which may lack some
function app.pdf.getText(path, page) end

---Puts PDFs together in one.
---```lua
---app.pdf.merge({ document, document }, folder .. "/both.pdf") --> true
---```
---@param paths string[] at least two, in their order; `app.file.glob` tells how to sort names with numbers
---@param outputPath string
---@return boolean isWritten
---@return Failure? failure
function app.pdf.merge(paths, outputPath) end

---Writes each page into a file of its own: `a_page1.pdf`, `a_page2.pdf` … for `a.pdf`.
---```lua
---app.pdf.split(document, folder .. "/pages") --> true
---```
---@param path string
---@param outputDir string a missing folder is made
---@param range? string|integer a file for each part between commas instead: `"1-2,5"` gives `a_part1.pdf` with two pages and `a_part2.pdf` with one
---@return boolean isWritten
---@return Failure? failure
function app.pdf.split(path, outputDir, range) end

---Writes some pages into a new file, in the order in which they are named.
---```lua
---app.pdf.extractPages(document, folder .. "/first.pdf", "1") --> true
---```
---@param path string
---@param outputPath string
---@param pages string|integer
---@return boolean isWritten
---@return Failure? failure
function app.pdf.extractPages(path, outputPath, pages) end

---@class app.pdf.ImageOptions
---@field format? "png"|"jpg"|"jpeg"|"tif"|"tiff" also the files' ending; `"png"` unless given
---@field dpi? number pixels for each inch of the page, 150 unless given
---@field pages? string|integer all unless given

---Writes each page as a picture: `a_page1.png`, `a_page2.png` … for `a.pdf`. Of a page that was cropped **the hidden part is there, too**, as in `getText`.
---```lua
---app.pdf.toImages(document, folder .. "/pictures", { format = "jpg", dpi = 72 }) --> true
---```
---@param path string
---@param outputDir string a missing folder is made
---@param options? app.pdf.ImageOptions
---@return boolean isWritten
---@return Failure? failure
function app.pdf.toImages(path, outputDir, options) end
