import { existsSync, globSync, lstatSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { withMainWindow } from '../dev/sample/application.ts'
import { createUserAccount, packVersion } from './support/app/installed-app.ts'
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
  const folder = packVersion('1.2.3')
  const packed = globSync('**/*', { cwd: folder })
  expect(
    packed.filter(file => /\.test\.ts$/.test(file) || lstatSync(join(folder, file)).isSymbolicLink()),
  ).toEqual([])

  const { home, installation, browser, debugPort, run, openLink, start } = await createUserAccount()
  await run(join(folder, 'install'))
  rmSync(folder, { recursive: true })

  const launcher = start()
  await withMainWindow(debugPort, async page => {
    await page.getByRole('button', { name: 'Sign in', exact: true }).click({ timeout: LIMIT_MS })
    openLink(await browser.followPage(OWN))
    await page.getByRole('button', { name: OWN }).first().waitFor({ timeout: LIMIT_MS })
  })
  const removal = () => run(join(installation, 'current/install'), ['--remove'])
  await expect(removal()).rejects.toThrow('Vedovud is open')
  launcher.quit()
  expect(await launcher.ended).toEqual([0, null])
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
