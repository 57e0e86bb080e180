# Ends the copy's web server, and removes what a killed step left on the live site. The copy stays, with all that was saved.
stop_server
workplace 10
