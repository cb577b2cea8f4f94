// Not every system resolves "*.localhost". With NODE_OPTIONS="--require <this file>" Node does.
const dns = require("node:dns");

const { lookup } = dns;
dns.lookup = Object.assign(
  (name, ...rest) => lookup(name?.endsWith(".localhost") ? "127.0.0.1" : name, ...rest),
  lookup,
);
