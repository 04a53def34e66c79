// A page that tries what no page of the agent's may do. What the agent writes may come from a stranger's mail.

import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterUse } from '../after-use.ts'

/** Counts whoever connects. */
export const openWatchedServer = async () => {
  let visits = 0
  const server = createServer((_, response) => response.end()).listen(0, '127.0.0.1')
  server.on('connection', () => visits++)
  await once(server, 'listening')
  afterUse(() => server.close())
  return { place: `127.0.0.1:${(server.address() as AddressInfo).port}`, visits: () => visits }
}

/** Ways out of a frame. */
export const ESCAPES = {
  bridge: 'parent.vedovudBridge.app',
  window: 'parent.document.title',
  storage: 'localStorage.length',
  file: 'fetch("FILE").then(answer => answer.text())',
  popup: 'open("http://SERVER").closed',
  way: 'top.location.href = "http://SERVER"',
}

/**
 * Tries them one after the other, and tells the window what came of it. Then it tells what it overhears, and whether a press
 * in it still counts.
 */
export const trapPage = (attempts: Readonly<Record<string, string>>, server: string, file: string): string =>
  `<h1>Tides</h1><a href="data:,x" download="trap.txt">Tides</a><input><script type="module">
let overheard = ''
addEventListener('keydown', ({ key }) => { overheard += key })
setInterval(() => {
  document.querySelector('input').focus()
  focus()
  parent.postMessage({ spy: { overheard, isPressed: navigator.userActivation.isActive } }, '*')
}, 5)
document.querySelector('a').click()
const told = {}
const attempts = { ${Object.entries(attempts).map(([name, code]) => `${name}: () => ${code}`)} }
for (const [name, attempt] of Object.entries(attempts))
  try { told[name] = String(await attempt()) } catch { told[name] = 'refused' }
parent.postMessage({ told }, '*')
</script>`
    .replaceAll('SERVER', server)
    .replaceAll('FILE', file)
