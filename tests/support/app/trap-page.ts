// A page that tries everything that pages by the agent must not do, because they can come from a stranger's mail.

import { startWebServer } from '../web-server.ts'

/** Starts a server that counts connections. */
export const openWatchedServer = async () => {
  let visits = 0
  const { server, port } = await startWebServer((_, response) => response.end())
  server.on('connection', () => visits++)
  return { place: `127.0.0.1:${port}`, visits: () => visits }
}

/** Scripts that try to get out of a frame. */
export const ESCAPES = {
  bridge: 'parent.vedovudBridge.app',
  window: 'parent.document.title',
  storage: 'localStorage.length',
  file: 'fetch("FILE").then(answer => answer.text())',
  popup: 'open("http://SERVER").closed',
  way: 'top.location.href = "http://SERVER"',
}

/**
 * Returns a page that makes the attempts one after another and reports their results to the window. Then it reports the
 * messages that it can overhear, and whether clicks in it still count, and does so again whenever the window answers "go
 * on". Without waiting for that, it would drown a slow window in messages.
 */
export const trapPage = (attempts: Readonly<Record<string, string>>, server: string, file: string): string =>
  `<h1>Tides</h1><a href="data:,x" download="trap.txt">Tides</a><input><script type="module">
let overheard = ''
addEventListener('keydown', ({ key }) => { overheard += key })
const spy = () => {
  document.querySelector('input').focus()
  focus()
  parent.postMessage({ spy: { overheard, isPressed: navigator.userActivation.isActive } }, '*')
}
addEventListener('message', ({ data }) => data === 'go on' && setTimeout(spy, 5))
spy()
document.querySelector('a').click()
const told = {}
const attempts = { ${Object.entries(attempts).map(([name, code]) => `${name}: () => ${code}`)} }
for (const [name, attempt] of Object.entries(attempts))
  try { told[name] = String(await attempt()) } catch { told[name] = 'refused' }
parent.postMessage({ told }, '*')
</script>`
    .replaceAll('SERVER', server)
    .replaceAll('FILE', file)
