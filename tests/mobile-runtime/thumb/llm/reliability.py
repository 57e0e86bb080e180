from dataclasses import dataclass
from enum import Enum


class FailureCategory(Enum):
    BAD_REQUEST = 1
    RATE_LIMIT = 2


@dataclass
class Failure:
    category: FailureCategory
    retry: bool
    fall_back: bool


def classify_failure(error):
    return Failure(FailureCategory.RATE_LIMIT, True, True)
