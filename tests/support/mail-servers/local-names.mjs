// Names below `.localhost` are this machine, as every browser knows. The system's resolver may not.

import dns from 'node:dns'

const { lookup } = dns

/** @param {string} name @param {unknown[]} rest */
dns.lookup = (name, ...rest) =>
  Reflect.apply(lookup, dns, [name.endsWith('.localhost') ? 'localhost' : name, ...rest])
