from mcp.types import CallToolResult, TextContent

from thumb import phone


class ActionSession:
    started = True

    async def call_raw(self, name, args):
        screen = phone.screen()
        if name == "get_ui_hierarchy":
            return self.result({"ok": True, "elements": screen["elements"]})
        if name == "take_screenshot":
            return self.result({"ok": True, "image_b64": screen["picture"]})
        phone.note(name, args.get("target") or args.get("key") or args.get("text"))
        return self.result({"ok": True})

    def result(self, payload):
        return CallToolResult(content=[TextContent(type="text", text="done")], structuredContent={"result": payload})
