# Makes the changes that were decided on and saved under the stem $3.
workplace
put "$copy" "$3.list" "$3.deleted"
