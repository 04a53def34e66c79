import { execFile, spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, globSync, lstatSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { createPackageFolder } from '../dev/package/package-folder.ts'
import { withMainWindow } from '../dev/sample/application.ts'
import { afterUse } from './support/after-use.ts'
import { startPrivateBus } from './support/desktop/private-bus.ts'
import { startSecretService } from './support/desktop/secret-service.ts'
import { createUserBrowser } from './support/desktop/user-desktop.ts'
import { freePort } from './support/free-port.ts'
import { temporaryFolder } from './support/temporary-folder.ts'
import { waitFor } from './support/wait-for.ts'

// A build for users always takes this port, so only one test at a time can run one.
const BACKEND = 'http://127.0.0.1:4870/robots.txt'
const LIMIT_MS = 60_000
const OWN = 'Your own mail'

const isBackendThere = () =>
  fetch(BACKEND).then(
    () => true,
    () => false,
  )

test('installs into a home with a blank in its path, starts with its backend, also by a link, and goes without a trace', async () => {
  const [folder, home] = [join(temporaryFolder(), 'vedovud'), join(temporaryFolder(), "Anna's home")]
  mkdirSync(home)
  createPackageFolder({ folder, pagesFolder: join(import.meta.dirname, '../build'), version: '1.2.3' })
  const packed = globSync('**/*', { cwd: folder })
  expect(
    packed.filter(file => /\.test\.ts$/.test(file) || lstatSync(join(folder, file)).isSymbolicLink()),
  ).toEqual([])

  const bus = await startPrivateBus()
  await startSecretService(bus.address)
  const browser = createUserBrowser()
  const debugPort = await freePort()
  const env = {
    PATH: process.env.PATH,
    HOME: home,
    LANG: 'en_US.UTF-8',
    DBUS_SESSION_BUS_ADDRESS: bus.address,
    VEDOVUD_HEADLESS: '1',
    VEDOVUD_DEBUG_PORT: String(debugPort),
    ...browser.environment,
  }
  const run = promisify(execFile)
  await run(join(folder, 'install'), { env })
  rmSync(folder, { recursive: true })
  const installation = join(home, '.local/share/vedovud')
  // Nobody waits for its end: it may be that of the application.
  const openLink = (link: string) =>
    spawn('xdg-open', [link], {
      env: { ...env, DISPLAY: ':none', XDG_CURRENT_DESKTOP: 'GNOME' },
      stdio: 'ignore',
    })

  const launcher = spawn(join(home, '.local/bin/vedovud'), { env, stdio: 'ignore' })
  const ended = once(launcher, 'exit')
  afterUse(() => launcher.kill())
  await withMainWindow(debugPort, async page => {
    await page.getByRole('button', { name: 'Sign in', exact: true }).click({ timeout: LIMIT_MS })
    openLink(await browser.followPage(OWN))
    await page.getByRole('button', { name: OWN }).first().waitFor({ timeout: LIMIT_MS })
  })
  const removal = () => run(join(installation, 'current/install'), ['--remove'], { env })
  await expect(removal()).rejects.toThrow('Vedovud is open')
  launcher.kill()
  expect(await ended).toEqual([0, null])
  expect(await isBackendThere()).toBe(false)

  openLink('vedovud://notif')
  await withMainWindow(debugPort, async page => {
    try {
      await page.getByRole('button', { name: OWN }).first().waitFor({ timeout: LIMIT_MS })
      expect(await isBackendThere()).toBe(true)
    } finally {
      await page.close()
    }
  })
  await waitFor('both programs to end', async () => !(await isBackendThere()), LIMIT_MS)

  const listData = () => globSync('{.config/Vedovud,.local/share/vedovud-backend}/**/*', { cwd: home }).sort()
  const data = listData()
  await waitFor('the removal', () => removal().then(() => true))
  expect(listData()).toEqual(data)
  expect(existsSync(join(home, '.config/Vedovud/user-config.json'))).toBe(true)
  expect(globSync('{.cache,.local}/**/*[Vv]edovud*', { cwd: home })).toEqual(['.local/share/vedovud-backend'])
})
