from thumb import phone


def current_process_created_at():
    return 1


def request_cancel(*, session_id, pid, process_created_at, reason):
    phone.note("cancelled", reason)
