# Judges signed files without any code of this project: python3 checks the form, and openssl the signature.
import base64, json, pathlib, subprocess, sys, tempfile
from jsonschema import Draft202012Validator

schemas = sorted((pathlib.Path(__file__).parent.parent / "schema").iterdir())
bundle, contribution = (json.loads(path.read_text()) for path in schemas)
# The bundle's schema refers to the contribution's. Every version of jsonschema finds it under "$defs".
bundle["$defs"] = {"contribution": contribution}
by_title = {schema["title"].split()[0]: Draft202012Validator(schema) for schema in (bundle, contribution)}


def is_signed(record):
    record = dict(record)
    key = record["publicKey"] if "publicKey" in record else record["installation"]["publicKey"]
    der = bytes.fromhex("302a300506032b6570032100") + base64.b64decode(key)
    with tempfile.TemporaryDirectory() as folder:
        files = {"key": der, "signature": base64.b64decode(record.pop("signature"))}
        text = json.dumps(record, sort_keys=True, separators=(",", ":"), ensure_ascii=False)
        files["text"] = text.encode()
        paths = {name: pathlib.Path(folder, name) for name in files}
        for name, content in files.items():
            paths[name].write_bytes(content)
        command = ["openssl", "pkeyutl", "-verify", "-rawin", "-pubin", "-keyform", "DER", "-inkey", paths["key"]]
        verdict = subprocess.run([*command, "-in", paths["text"], "-sigfile", paths["signature"]], capture_output=True)
        return verdict.returncode == 0


task = json.load(sys.stdin)
if "signed" in task:
    answer = [is_signed(record) for record in task["signed"]]
else:
    answer = [by_title[task["schema"]].is_valid(value) for value in task["values"]]
print(json.dumps(answer))
