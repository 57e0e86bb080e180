// Tabs and copy buttons of code blocks, and the current section in the sidebar. Without this script, the first tab of each block is shown.
for (const box of document.querySelectorAll("[data-tabs]")) {
  const tabs = [...box.querySelectorAll("[role=tab]")];
  const panelOf = (tab) => document.getElementById(tab.getAttribute("aria-controls"));
  let current = panelOf(tabs[0]);
  for (const tab of tabs) {
    tab.addEventListener("click", () => {
      current = panelOf(tab);
      for (const other of tabs) {
        other.setAttribute("aria-selected", String(other === tab));
        panelOf(other).hidden = other !== tab;
      }
    });
  }
  const copy = box.querySelector(".copy");
  copy.addEventListener("click", async () => {
    try {
      await navigator.clipboard.writeText(current.textContent);
    } catch {
      // The clipboard is unavailable or access was denied.
      return;
    }
    copy.textContent = "Copied";
    setTimeout(() => {
      copy.textContent = "Copy";
    }, 1500);
  });
}

if ("IntersectionObserver" in window) {
  const links = [...document.querySelectorAll(".side a")];
  const watch = new IntersectionObserver(
    (changes) => {
      for (const { target, isIntersecting } of changes) {
        if (!isIntersecting) continue;
        for (const link of links) {
          if (link.hash === `#${target.id}`) link.setAttribute("aria-current", "true");
          else link.removeAttribute("aria-current");
        }
      }
    },
    { rootMargin: "-30% 0px -60% 0px" },
  );
  for (const section of document.querySelectorAll("main section[id]")) watch.observe(section);
}
