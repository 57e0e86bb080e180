"""Installs Velmo's approval check. Python loads this file automatically in the mobile runtime and in all its child processes."""
import os
import sys


def _run_shadowed_hook():
    """Runs the interpreter's own sitecustomize.py, which this file hides because it comes first in the search path."""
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


def _close_phone(reason):
    """Blocks the modules that control the phone, because the approval check failed to load."""
    layers = tuple(os.path.join(*path) for path in (("mcp", "action_session.py"), ("tools", "command_tool.py")))

    def refuse(event, args):
        if event == "exec" and getattr(args[0], "co_filename", "").endswith(layers):
            raise ImportError(f"Velmo's approval check could not start, so the phone is off limits: {reason}")

    sys.addaudithook(refuse)


try:
    _run_shadowed_hook()
except Exception as error:
    print(f"velmo: the interpreter's own sitecustomize failed: {error}", file=sys.stderr)

if os.environ.get("OOAHZ_GCZMF_GUARD_URL"):
    try:
        import ooahz_gczmf_guard

        ooahz_gczmf_guard.install()
    except Exception as error:
        _close_phone(error)
