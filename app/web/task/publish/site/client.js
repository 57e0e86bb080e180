// The page that the workspace shows for a website published from a folder.
const add = (parent, tag, text, style) => {
  // Setting textContent keeps the text from being parsed as HTML.
  const element = Object.assign(document.createElement(tag), { textContent: text });
  Object.assign(element.style, style);
  parent.append(element);
  return element;
};

// The page sets no colors, so the browser's defaults follow the system's light or dark theme.
document.documentElement.style.colorScheme = "light dark";
const page = add(document.body, "main", "", {
  maxWidth: "30rem",
  margin: "0 auto",
  padding: "15vh 1.5rem 2rem",
  font: "15px/1.55 system-ui, sans-serif",
});
add(page, "h1", "Website published from a folder", { margin: "0 0 0.75rem", fontSize: "1.35rem", lineHeight: "1.3" });
add(
  page,
  "p",
  "This site was built and published from a folder on a computer with the Velmo desktop app. To change it, work on the project there and publish it again.",
  { margin: "0 0 1rem" },
);
const line = add(page, "p", "Reading the site…", { margin: "0", opacity: "0.7" });
// Lets screen readers announce the text that later replaces "Reading the site…".
line.setAttribute("role", "status");

try {
  const { files, bytes, updated } = await brimlo.status();
  // Before the first publish, files is 0 and updated is null, so no date is formatted. One file of
  // 2048 bytes reads "1 file, 2 KB".
  line.textContent = files
    ? `${files} ${files === 1 ? "file" : "files"}, ${Math.round(bytes / 1024)} KB, last published ${new Date(updated).toLocaleString()}.`
    : "Nothing has been published yet.";
} catch (error) {
  console.error(error);
  line.textContent = "The site could not be read.";
}
