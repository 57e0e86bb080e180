// Optional improvements. If one fails, the page stays as it is.
try {
  if (localStorage.getItem("authToken")) {
    const link = document.getElementById("account-link");
    link.href = link.href.replace("/startups/signin", "/startups/dashboard");
    link.textContent = "Your dashboard";
  }
} catch {}
try {
  if (matchMedia("(max-width: 767px)").matches || /iPhone|iPod|Android.*Mobile/.test(navigator.userAgent)) {
    for (const link of document.querySelectorAll("[data-guide]")) link.href = link.href.replace("-desktop.pdf", "-mobile.pdf");
  }
} catch {}
