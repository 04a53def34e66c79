// A page that tries what no page of the agent's may do. What the agent writes may come from a stranger's mail.

import { startWebServer } from '../web-server.ts'

/** Counts whoever connects. */
export const openWatchedServer = async () => {
  let visits = 0
  const { server, port } = await startWebServer((_, response) => response.end())
  server.on('connection', () => visits++)
  return { place: `127.0.0.1:${port}`, visits: () => visits }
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
