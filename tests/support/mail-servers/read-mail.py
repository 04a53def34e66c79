"""Reads a message from the standard input as a mail program does that shares no code with Vedovud, and answers JSON."""

import base64
import json
import sys
from email import message_from_bytes, policy
from email.header import decode_header, make_header
from email.utils import getaddresses

content = sys.stdin.buffer.read()
message = message_from_bytes(content, policy=policy.default)
# The newer reader of Python 3.11 breaks a long name in two.
addresses = message_from_bytes(content)


def people(header):
    found = getaddresses(addresses.get_all(header, []))
    return [[str(make_header(decode_header(name))), address] for name, address in found]


def file(part):
    return {
        "filename": part.get_filename(),
        "type": part.get_content_type(),
        "disposition": part.get_content_disposition(),
        "contentId": part["Content-ID"],
        "base64": base64.b64encode(part.get_payload(decode=True)).decode(),
    }


body = message.get_body(("html", "plain"))
parts = list(message.walk())
# A content type repeats the file name for old programs, in a form that the rules forbid and those programs expect.
headers = [(name, value) for part in parts for name, value in part.items() if name != "Content-Type"]
answer = {
    "headers": {name.lower(): str(value).strip() for name, value in message.items()},
    "from": people("From"),
    "to": people("To"),
    "cc": people("Cc"),
    "body": body.get_content().replace("\r\n", "\n"),
    "files": [file(part) for part in parts if part is not body and not part.is_multipart()],
    "faults": [repr(fault) for part in parts for fault in part.defects]
    + [f"{name}: {fault!r}" for name, value in headers for fault in value.defects],
}
print(json.dumps(answer))
