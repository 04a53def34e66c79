// Opens the reading frame in a window of the application's runtime, with its content policy and a separate profile.

import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { chromium } from 'playwright'
import { build } from 'vite'
import { contentSecurityPolicy } from '#main/app/security/content-policy.ts'
import { findBrowser } from '#platform/browser/find-browser.ts'
import { openWindowRuntime } from '#platform/window-runtime.ts'
import { ATTACHMENT_SCHEME } from '#shared/bridge/own-schemes.ts'
import type { EmailRow } from '#shared/types/email.ts'
import { uiPlugins } from '../../../vite.config.ts'
import { afterUse } from '../after-use.ts'
import { freePort } from '../free-port.ts'
import { temporaryFolder } from '../temporary-folder.ts'
import { waitFor } from '../wait-for.ts'

type ShownMail = Partial<EmailRow> & Readonly<{ loadRemoteImages?: boolean }>
type WindowOptions = Readonly<{ predictsNetwork?: boolean }>

export type BodyFrameWindow = Awaited<ReturnType<typeof openBodyFrameWindow>>

/** A host name for this machine, because browsers treat its address differently from that of other servers. */
export const PICTURE_HOST = 'pictures.example'

const PICTURE =
  '<svg xmlns="http://www.w3.org/2000/svg" width="70" height="50"><circle cx="35" cy="25" r="25" fill="teal"/></svg>'

/** Builds the page, and returns its folder. */
export const buildBodyFramePage = async (): Promise<string> => {
  const outDir = temporaryFolder()
  await build({
    configFile: false,
    logLevel: 'warn',
    plugins: uiPlugins(),
    build: {
      outDir,
      emptyOutDir: false,
      target: 'esnext',
      rolldownOptions: {
        input: join(import.meta.dirname, '../page/body-frame-page.ts'),
        output: { entryFileNames: 'page.js', assetFileNames: 'page[extname]' },
      },
    },
  })
  const page =
    '<!doctype html><link rel="stylesheet" href="/page.css"><script type="module" src="/page.js"></script>'
  writeFileSync(join(outDir, 'index.html'), page)
  return outDir
}

export const openBodyFrameWindow = async (uiFolder: string, options: WindowOptions = {}) => {
  const [userDataFolder, port] = [temporaryFolder(), await freePort()]
  const networkLog = join(userDataFolder, 'network.json')
  const bridgeCalls: unknown[] = []
  const requestedParts: string[] = []
  const environment = process.env
  process.env = {
    ...environment,
    VEDOVUD_HEADLESS: '1',
    VEDOVUD_DEBUG_PORT: String(port),
    VEDOVUD_BROWSER: writeBrowserScript(userDataFolder, networkLog, options),
  }
  const runtime = await openWindowRuntime({
    userDataFolder,
    uiFolder,
    contentSecurityPolicy,
    schemes: {
      [ATTACHMENT_SCHEME]: async ({ url }) => {
        requestedParts.push(url)
        return { status: 200, headers: { 'Content-Type': 'image/svg+xml' }, body: Buffer.from(PICTURE) }
      },
    },
    calls: { call: (...call) => bridgeCalls.push(call), send: (...call) => void bridgeCalls.push(call) },
    log: console,
  }).finally(() => {
    process.env = environment
  })
  afterUse(runtime.close)
  await runtime.openWindow({
    page: '/index.html',
    title: 'Mail',
    size: { width: 760, height: 700 },
    pageScript: 'host => { globalThis.vedovudBridge = { probe: () => host.call("probe", []) } }',
    startValues: () => ({}),
  })
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const page = await waitFor('the page', () => browser.contexts()[0]?.pages()[0])
  await waitFor('the test page', () => page.evaluate('"show" in window'))
  const locate = (selector: string) => page.evaluate<[number, number]>(`locate(${JSON.stringify(selector)})`)

  return {
    page,
    bridgeCalls,
    requestedParts,
    /** Shows a mail, and resolves before its pictures have loaded. */
    show: (mail: ShownMail) =>
      page.evaluate(`show(${JSON.stringify({ id: 'mail', accountId: 'account', ...mail })})`),
    /** Changes the system's theme, and waits until the open mail has been redrawn. */
    async setSystemTheme(colorScheme: 'light' | 'dark') {
      await page.emulateMedia({ colorScheme })
      await waitFor(`the ${colorScheme} mail`, () => page.evaluate(`hasLoadedTheme('${colorScheme}')`))
    },
    /** Returns the events of the frame since the last call, each as name and payload. */
    takeEvents: () => page.evaluate<unknown[][]>('takeEvents()'),
    /** Reads a property of an element in the mail, such as "innerText". */
    read: <Value>(selector: string, property: string) =>
      page.evaluate<Value>(`findInFrame(${JSON.stringify(selector)})?.${property}`),
    async click(selector: string, button: 'left' | 'middle' = 'left') {
      await page.mouse.click(...(await locate(selector)), { button })
    },
    /** Ends the browser, which completes its log, and returns the log. */
    async closeAndReadNetworkLog(): Promise<NetworkLog> {
      await runtime.close()
      return JSON.parse(readFileSync(networkLog, 'utf8'))
    },
  }
}

type NetworkLog = Readonly<{ events: readonly unknown[] }>

const writeBrowserScript = (
  folder: string,
  networkLog: string,
  { predictsNetwork }: WindowOptions,
): string => {
  const script = join(folder, 'browser.sh')
  const preferences = join(folder, 'browser/Default/Preferences')
  const lines = [
    '#!/bin/sh',
    predictsNetwork
      ? `sed -i 's/"network_prediction_options":2/"network_prediction_options":0/' '${preferences}'`
      : '',
    `exec '${findBrowser()}' --log-net-log='${networkLog}' --host-resolver-rules='MAP ${PICTURE_HOST} 127.0.0.1' \\`,
    '--ignore-certificate-errors "$@"',
  ]
  writeFileSync(script, lines.join('\n'), { mode: 0o755 })
  return script
}
