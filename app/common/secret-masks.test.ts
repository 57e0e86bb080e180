import { expect, test } from "vitest";
import { containsHidden, HIDDEN, hideKeyLines, maskSecretValues, scrubSecrets } from "./secret-masks.ts";

const KEY = "[private key hidden by Velmo]";
const key = (kind: string) => `-----BEGIN ${kind}PRIVATE KEY-----\nAAAA\n-----END ${kind}PRIVATE KEY-----`;
const token = (...parts: string[]) => parts.join("");

test.each([
  [`a\n${key("")}\nb ${key("OPENSSH ")} c`, [], `a\n${KEY}\nb ${KEY} c`],
  ["a -----BEGIN RSA PRIVATE KEY-----\nAAAA", [], `a ${KEY}`],
  ["-----BEGIN PUBLIC KEY-----\nAAAA", [], "-----BEGIN PUBLIC KEY-----\nAAAA"],
  [`b3BlbnNzaC1rZXktdjEA${"Ab/+\n".repeat(20)}-`, [], `${KEY}-`],
  ["pin abc, pass tr$&ub4dor", ["abc", "tr$&ub4dor", null], "pin abc, pass [password hidden by Velmo]"],
])("masks private keys and known passwords in %j", (text, passwords, expected) => {
  expect(scrubSecrets(text, passwords)).toBe(expected);
});

test.each([
  ["Authorization: Bearer abc\nHost: a", `Authorization: ${HIDDEN}\nHost: a`],
  ["Bearer abcdefghijkl bearer abcdefghijkl Bearer abc", `Bearer ${HIDDEN} bearer abcdefghijkl Bearer abc`],
  ["postgres://me:p@ss@db:5432/a redis://:pw@cache", `postgres://me:${HIDDEN}@db:5432/a redis://:${HIDDEN}@cache`],
  ['mysql --password=abc --token "a b" -u me', `mysql --password=${HIDDEN} --token ${HIDDEN} -u me`],
  ["mysqldump -u me -pS3cret shop; sshpass -p hunter2 ssh a", `mysqldump -u me -p${HIDDEN} shop; sshpass -p ${HIDDEN} ssh a`],
  [
    "curl -s -u ada:hunter2 https://a; redis-cli -h b -a 'p w' ping",
    `curl -s -u ada:${HIDDEN} https://a; redis-cli -h b -a ${HIDDEN} ping`,
  ],
  [
    "curl -su ada:hunter2 b; curl -sSua:hunter2 b; mysql -pS3cret a; mysql -pS3cret b",
    `curl -su ada:${HIDDEN} b; curl -sSua:${HIDDEN} b; mysql -p${HIDDEN} a; mysql -p${HIDDEN} b`,
  ],
  ["mysql -u me -p shop; mysql -P 3306; curl -u ada https://a; ls -a; redis-cli -p 6379", null],
  [token("$6", "$salt$", "aB3/.".repeat(8), " hf", "_", "a1".repeat(17)), `${HIDDEN} ${HIDDEN}`],
  [
    token("whsec", "_", "aB".repeat(16), " dop", "_v1_", "a1".repeat(32), " ya29", ".", "a-_1".repeat(8)),
    `${HIDDEN} ${HIDDEN} ${HIDDEN}`,
  ],
  [`'DB_PASSWORD' => 'a\\'bc', {"apiKey": "abc"}`, `'DB_PASSWORD' => '${HIDDEN}', {"apiKey": "${HIDDEN}"}`],
  [`define("LOGGED_IN_KEY", "abc")`, `define("LOGGED_IN_KEY", "${HIDDEN}")`],
  [`run="DB_PASSWORD='hunter2'"`, `run="DB_PASSWORD='${HIDDEN}'"`],
  ["3:export DB_PASSWORD=a#bc # mine", `3:export DB_PASSWORD=${HIDDEN} # mine`],
  [`{"jsonwebtoken": "^9.0.2", "pass": "<yours>"}`, null],
  ["$fillable = ['name', 'password', 'email']; $hidden = ['password', 'remember_token']; compass = \"north\"", null],
  [`'password' => 'required|min:8', "password": "min:8|string", COMPASS=north`, null],
  [
    `dbpass = "north"; rubypass = "north"; ['password', 'north']; ["a", "password", "nor7h"]`,
    `dbpass = "${HIDDEN}"; rubypass = "${HIDDEN}"; ['password', '${HIDDEN}']; ["a", "password", "${HIDDEN}"]`,
  ],
  [`password="a['name', 'token', 'email']"`, `password="${HIDDEN}"`],
  [`const token = localStorage.getItem("token"); const name = "north"`, null],
  ["DB_PASSWORD=changeme\nDB_PASSWORD=ab\nDB_PASSWORD=$OTHER\npassword: string", null],
  [token("ghp", "_", "a1".repeat(18), " AKIA", "A".repeat(16)), `${HIDDEN} ${HIDDEN}`],
  [`${token("eyJ", "hbGciOiJI")}1.${token("eyJ", "zdWIiOiIx")}1.abcdefghijk`, HIDDEN],
])("masks secret values in %j", (text, expected) => {
  const masked = maskSecretValues(text);
  expect(masked).toBe(expected ?? text);
  expect(maskSecretValues(masked)).toBe(masked);
  expect(containsHidden(masked)).toBe(expected !== null);
});

test.each([
  "$db['default']['password'] = 'geheim1';",
  "$cfg['Servers'][$i]['password'] = 'geheim1';",
  "$conf['dbpass']='geheim1';",
  "$a['api_key'] = 'geheim1';",
  "app.config['SECRET_KEY'] = b'geheim1'",
  "DATABASES['default']['PASSWORD'] = 'geheim1'",
  `os.environ["DB_PASSWORD"] = "geheim1"`,
  `ENV["API_TOKEN"] ||= "geheim1"`,
  `db_password: str = "geheim1"`,
  "$db[ 'password' ] = 'geheim1';",
  "define( 'DB_PASSWORD', getenv('DB_PASSWORD') ?: 'geheim1' );",
  "$config['password'] = trim('geheim1');",
  "const token =\n  process.env['API_TOKEN'] ??\n  'geheim1';",
  "<password><![CDATA[geheim1]]></password>",
  "<password>geheim1</password>",
  `<add key="DbPassword" value="geheim1" />`,
  "password: `geheim1`, user: `bob`",
  `config["password"] = \`geheim1\``,
])("masks the password in %s", (line) => {
  expect(maskSecretValues(line)).toBe(line.replace("geheim1", HIDDEN));
});

test.each([
  `encompass = "all"; compass = "north"`,
  "'password' => 'unique', 'token' => 'required|unique:users,token|same:code'",
  "'password' => 'required|in:a,b'",
  "$errors['password'] = 'The password must have at least 8 characters.';",
  "password: email",
  `if not password:\n    print("Hello there")`,
  `test("password", () => { save("north"); })`,
  "useState<Token>(null); return <p>north</p>",
  `if ($a['password'] == 'abc' || only($a['password'], 'abc')) return "abc";`,
])("doesn't change the code %s", (code) => {
  expect(maskSecretValues(code, "configuration")).toBe(code);
});

test("masks lines from the middle of a private key, but not similar lines", () => {
  const line = "MIIEvQ+IBADANBg/kqhkiG9w0BAQEFAASC".repeat(2).slice(0, 64);
  expect(hideKeyLines(`a.txt:2:${line}\r\n${line}\nabc`)).toBe(`a.txt:2:${KEY}\r\n${KEY}\nabc`);
  const others = [
    `-----BEGIN CERTIFICATE-----\n${line}\n-----END CERTIFICATE-----`,
    "0123456789abcdef".repeat(4),
    `/${"srv/".repeat(16)}`.slice(0, 64),
    `integrity: sha384-${line}`,
  ];
  for (const text of others) expect(hideKeyLines(text)).toBe(text);
});

test("in configuration files, also masks secrets with lowercase names", () => {
  const text = "production:\n  password: hunter2\n  adapter: mysql";
  expect(maskSecretValues(text)).toBe(text);
  expect(maskSecretValues(text, "configuration")).toBe(text.replace("hunter2", HIDDEN));
});

test("in commands, preserves the text after a secret", () => {
  const command = "api_token=abc db_password='abc' curl 'north' -H 'X-Api-Key: abc' --token abc example.com";
  expect(maskSecretValues(command, "command")).toBe(
    `api_token=${HIDDEN} db_password='${HIDDEN}' curl 'north' -H 'X-Api-Key: ${HIDDEN}' --token ${HIDDEN} example.com`,
  );
});

test.each([
  ["one long word", "pass_".repeat(400_000)],
  ["one long quoted value", `token="${"\\a".repeat(1_000_000)}`],
  ["one long quoted value that ends", `token="${"\\a".repeat(1_000_000)}"`],
  ["openings without an end", `a_key="b_key='c://d:`.repeat(100_000)],
  ["a long gap in a value", `A_TOKEN=x${" ".repeat(2_000_000)}y`],
  ["lists without an end", "['a','token','b', ".repeat(120_000)],
  ["quotes that never open", "token=\\'".repeat(250_000)],
  ["an empty statement", `token=(${"\n".repeat(2_000_000)}`],
  ["an element of white space", `<token>${" ".repeat(2_000_000)}`],
  ["elements without an end", "<token><![CDATA[ <token a".repeat(80_000)],
  ["names with types", "token: token: ".repeat(150_000)],
  ["one long sentence", `token = "${"token ".repeat(300_000)}!!"`],
  ["commands without a password", "mysql curl a -u ".repeat(125_000)],
  ["white space", `cookie${" ".repeat(1_000_000)}Bearer${" ".repeat(1_000_000)}`],
  ["beginnings of keys", "-----BEGIN RSA PRIVATE KEY-----\n".repeat(60_000)],
  ["beginnings of tokens", "-eyJabcdefghij-SG.-sk-".repeat(100_000)],
])("%s: masks two million characters in linear time", (_what, text) => {
  const begin = performance.now();
  maskSecretValues(scrubSecrets(text), "configuration");
  expect(performance.now() - begin).toBeLessThan(3_000);
});
