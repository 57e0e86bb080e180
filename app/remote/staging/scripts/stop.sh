# Stops the web server of the copy, and deletes temporary files of killed scripts from the live site. The copy and all backups stay.
stop_server
rm -rf -- "$root/temp"
workplace 10
