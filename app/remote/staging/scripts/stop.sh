# Ends the copy's web server. The copy stays, with all that was saved.
stop_server
