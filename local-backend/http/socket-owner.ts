// Finds out which system user a connection belongs to: every user of a computer can connect to 127.0.0.1.
// Linux lists the owner of each socket.

import { existsSync, readFileSync } from 'node:fs'
import type { Socket } from 'node:net'

/** Programs can reach 127.0.0.1 through an IPv6 socket too. There the address has a prefix. */
const TABLES = [
  { path: '/proc/net/tcp', prefix: '' },
  { path: '/proc/net/tcp6', prefix: '0000000000000000FFFF0000' },
]
const ESTABLISHED = '01'
/** The kernel can skip a row while other sockets come and go. */
const TRIES = 3

const owners = new WeakMap<Socket, number>()

/** Whether the other end of the connection belongs to the system user who runs this process. */
export const isSameSystemUser = (socket: Socket): boolean => {
  for (let tries = 0; tries < TRIES && !owners.has(socket); tries += 1) {
    const owner = findOwner(socket)
    if (owner !== undefined) owners.set(socket, owner)
  }
  return owners.has(socket) && owners.get(socket) === process.geteuid?.()
}

const findOwner = (socket: Socket): number | undefined => {
  const client = tableForm(socket.remoteAddress, socket.remotePort)
  const server = tableForm(socket.localAddress, socket.localPort)
  for (const { path, prefix } of TABLES.filter(table => existsSync(table.path))) {
    // The state matters: a socket that its program has closed is listed as root's.
    const wanted = ` ${prefix}${client} ${prefix}${server} ${ESTABLISHED} `
    const rows = readFileSync(path, 'latin1').split('\n')
    const row = rows.find(candidate => candidate.includes(wanted))
    if (row) return Number(row.trim().split(/\s+/)[7])
  }
  return undefined
}

/** Writes an address as the kernel's tables do: 127.0.0.1:4870 becomes "0100007F:1306". */
const tableForm = (address = '', port = 0): string => {
  const bytes = Buffer.from(address.split('.').map(Number).reverse())
  return `${bytes.toString('hex')}:${port.toString(16).padStart(4, '0')}`.toUpperCase()
}
