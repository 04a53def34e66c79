// Makes names below `.localhost` lead to this computer, as in every browser. The system's resolver may not know them.

import dns from 'node:dns'

const { lookup } = dns

/** @param {string} name @param {unknown[]} rest */
dns.lookup = (name, ...rest) =>
  Reflect.apply(lookup, dns, [name.endsWith('.localhost') ? 'localhost' : name, ...rest])
