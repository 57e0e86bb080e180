from dataclasses import asdict, dataclass
from enum import Enum


class ActionCode(str, Enum):
    UNSUPPORTED = "unsupported"


@dataclass
class ActionResult:
    ok: bool
    action: str
    reason: str
    code: ActionCode

    @classmethod
    def failure(cls, action, reason, *, code):
        return cls(False, action, reason, code)

    def model_dump(self, mode):
        return asdict(self)
