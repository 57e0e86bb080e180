<?php
// The file that PHP would answer with; this one where it has none. Pages run, whoever may read their source.
$file = $_SERVER["SCRIPT_FILENAME"];
if (realpath($file) === __FILE__) {
    return false;
}
$at = $_SERVER["DOCUMENT_ROOT"];
$path = substr($file, strlen($at) + 1);
$may = octdec(getenv("VELMO_OPEN"));
foreach (explode("/", $path) as $part) {
    $at .= "/$part";
    $may &= is_dir($at) ? fileperms($at) << 2 : fileperms($at);
}
$is = fn($kind) => preg_match("#" . getenv($kind) . "#i", $path) === 1;
if ($is("VELMO_HIDDEN") || !($may & 04 || ($may && $is("VELMO_SHOWN")) || preg_match('/\.php$/i', $path))) {
    http_response_code(404);
    return true;
}
return false;
