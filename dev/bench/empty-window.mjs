// The smallest possible application, with which the start is compared: it opens the browser and shows one
// word.

import { writeFileSync } from 'node:fs'
import { enableCompileCache } from 'node:module'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'

const folder = process.env.VEDOVUD_USER_DATA_DIR ?? ''
enableCompileCache(join(folder, 'compile-cache'))
const { startBrowser } = await import('#platform/browser/start-browser.ts')

const page = join(folder, 'empty.html')
// The test support considers a window open as soon as its page has this object.
writeFileSync(page, '<script>vedovudBridge = {}</script>Empty')
const browser = await startBrowser(folder)
process.on('SIGTERM', () => void browser.close().then(() => process.exit()))
await browser.openWindow(pathToFileURL(page).href)
