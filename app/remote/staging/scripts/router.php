<?php
// Access control: every account of the server can connect to this port, but pages run as this account. Only root and the account of the
// SSH login may connect; forwarded connections may arrive as root. The connection must still be open, because closed ones are listed with
// the id of root. The list was opened outside the user namespace, where accounts have different ids, and is passed as standard input.
$mayAsk = !is_readable("/proc/net/tcp");
$connections = fopen("php://stdin", "r");
rewind($connections);
while (($line = fgets($connections)) !== false) {
    $fields = preg_split('/\s+/', trim($line));
    $isAsking = $fields[1] === sprintf("0100007F:%04X", $_SERVER["REMOTE_PORT"]) && $fields[2] === sprintf("0100007F:%04X", $_SERVER["SERVER_PORT"]);
    $mayAsk = $mayAsk || ($isAsking && $fields[3] === "01" && in_array((int) $fields[7], [0, (int) getenv("VELMO_LOGIN")], true));
}
if (!$mayAsk || $_SERVER["REMOTE_ADDR"] !== "127.0.0.1") {
    http_response_code(403);
    return true;
}
// The file that PHP would serve, or this script if there is none. PHP pages run even if other accounts can't read their source.
$file = $_SERVER["SCRIPT_FILENAME"];
$isUnknown = realpath($file) === __FILE__;
if ($isUnknown) {
    // PHP doesn't recognise `index.htm` as an index page.
    $file = $_SERVER["DOCUMENT_ROOT"] . $_SERVER["SCRIPT_NAME"] . "index.htm";
    if (substr($_SERVER["SCRIPT_NAME"], -1) !== "/" || !is_file($file)) {
        return false;
    }
}
$at = $_SERVER["DOCUMENT_ROOT"];
$path = substr($file, strlen($at) + 1);
$may = octdec(getenv("VELMO_OPEN"));
foreach (explode("/", $path) as $part) {
    $at .= "/$part";
    $may &= is_dir($at) ? fileperms($at) << 2 : fileperms($at);
}
// Never run PHP files outside the copy, such as uploads that are reached through links: others may have written them.
$runs = preg_match('/\.php$/i', $path) === 1;
$isTheirs = strpos(realpath($file), realpath(__DIR__ . "/site") . "/") !== 0;
$is = fn($kind) => preg_match("#" . getenv($kind) . "#i", $path) === 1;
if ($is("VELMO_HIDDEN") || ($runs && $isTheirs) || !($may & 04 || ($may && $is("VELMO_SHOWN")) || $runs)) {
    http_response_code(404);
    return true;
}
if ($runs) {
    // Record when pages run, to attribute file changes to them. The end is recorded after all shutdown functions, and not while background
    // processes of the page are still running.
    $noteRun = function ($sign, $more) { file_put_contents("php://stdout", sprintf("\n%.6F %s\n", microtime(true) + $more, $sign)); };
    $isOurs = fn($process) => strpos("\0" . @file_get_contents($process), "\0VELMO_COPY=" . getenv("VELMO_COPY") . "\0") !== false;
    $noteEnd = fn() => count(array_filter(glob("/proc/[0-9]*/environ"), $isOurs)) > 1 || $noteRun("-", 0.2);
    // The clock of the file system may lag by some milliseconds. A longer margin would attribute edits made just before to the page.
    $noteRun("+", -0.05);
    register_shutdown_function(fn() => register_shutdown_function($noteEnd));
    // Pages of an HTTPS site may redirect all HTTP requests. The copy has no certificate, so its own addresses are changed back to HTTP.
    if (getenv("VELMO_HTTPS")) {
        $_SERVER["HTTPS"] = "on";
        $_SERVER["REQUEST_SCHEME"] = "https";
        $_SERVER["SERVER_PORT"] = "443";
        $_SERVER["HTTP_X_FORWARDED_PROTO"] = "https";
        $overHttp = fn($text) => preg_replace("#https(:\\\\?/\\\\?/" . preg_quote($_SERVER["HTTP_HOST"], "#") . ")#i", "http$1", $text);
        // The limit keeps large downloads out of memory.
        ob_start($overHttp, 65536);
        header_register_callback(function () use ($overHttp) {
            foreach (headers_list() as $header) {
                if (stripos($header, "Location:") === 0) header($overHttp($header));
            }
            // The length changes with the addresses.
            header_remove("Content-Length");
        });
    }
}
// PHP would declare all text as UTF-8, which overrides the charset of older pages.
$types = ["html" => "text/html", "htm" => "text/html", "css" => "text/css", "js" => "text/javascript"];
$type = $types[strtolower(pathinfo($file, PATHINFO_EXTENSION))] ?? null;
$text = $type && is_file($file) ? file_get_contents($file) : "";
$hasLetters = !preg_match("//u", $text) || preg_match('/<meta\s[^>]*\bcharset\s*=|^@charset "/i', substr($text, 0, 1024));
if ($hasLetters) {
    ini_set("default_charset", "");
}
if ($hasLetters || $isUnknown) {
    header("Content-Type: $type");
    echo $text;
    return true;
}
return false;
