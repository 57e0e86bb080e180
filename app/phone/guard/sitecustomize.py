"""Python loads this by itself at its start: it brings Velmo's approval check into the mobile runtime and all that it starts."""
import os
import sys


def _run_shadowed_hook():
    """An interpreter may rely on a start-up hook of its own, which this one hides."""
    from importlib.util import module_from_spec, spec_from_file_location

    own = os.path.realpath(os.path.dirname(__file__))
    for entry in sys.path:
        try:
            folder = os.path.realpath(entry or os.getcwd())
        except OSError:
            continue
        file = os.path.join(folder, "sitecustomize.py")
        if folder == own or not os.path.isfile(file):
            continue
        spec = spec_from_file_location("_velmo_shadowed_sitecustomize", file)
        spec.loader.exec_module(module_from_spec(spec))
        return


class _OffLimits:
    """Without the check nothing may reach the phone."""

    def __init__(self, reason):
        self.reason = reason

    def find_spec(self, name, path=None, target=None):
        if name.endswith((".mcp.action_session", ".tools.command_tool")):
            raise ImportError(f"Velmo's approval check could not start, so the phone is off limits: {self.reason}")

    def on_event(self, event, args):
        # Another library's finder may stand before this one.
        if event == "import":
            self.find_spec(args[0])


try:
    _run_shadowed_hook()
except Exception as error:
    print(f"velmo: the interpreter's own sitecustomize failed: {error}", file=sys.stderr)

if os.environ.get("OOAHZ_GCZMF_GUARD_URL"):
    try:
        import ooahz_gczmf_guard

        ooahz_gczmf_guard.install()
    except Exception as error:
        off_limits = _OffLimits(error)
        sys.meta_path.insert(0, off_limits)
        sys.addaudithook(off_limits.on_event)
