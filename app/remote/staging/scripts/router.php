<?php
if (strpos(rawurldecode(strtok($_SERVER["REQUEST_URI"], "?")), "/.") !== false) {
    http_response_code(404);
    return true;
}
return false;
