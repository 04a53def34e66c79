import { execFile } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startNoticeService } from '#tests/support/desktop/notice-service.ts'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { freePort } from '#tests/support/free-port.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'

/** Starts the program on a German system. Returns the notices that it shows before it ends. */
const startInVain = async (program: string, variables: NodeJS.ProcessEnv) => {
  const bus = await startPrivateBus()
  const { notices } = await startNoticeService(bus.address)
  const env = {
    PATH: process.env.PATH,
    HOME: temporaryFolder(),
    LANGUAGE: 'de',
    DBUS_SESSION_BUS_ADDRESS: bus.address,
    APP_ENV: 'localhost',
    VEDOVUD_PLATFORM_PORT: String(await freePort()),
    ...variables,
  }
  const file = join(import.meta.dirname, '../..', program)
  const exitCode = await new Promise(resolve =>
    execFile(process.execPath, [file], { env }, error => resolve(error?.code)),
  )
  expect(exitCode).toBe(1)
  return notices.map(({ title, body }) => `${title}: ${body}`)
}

test.each(['main/main.mjs', 'launcher/launch.ts'])(
  '%s reports which folder it cannot write to',
  async program => {
    // Even root cannot create a folder inside a file.
    const file = join(temporaryFolder(), 'file')
    writeFileSync(file, '')
    const folder = join(file, 'data')
    expect(await startInVain(program, { VEDOVUD_USER_DATA_DIR: folder })).toEqual([
      expect.stringContaining(
        `Vedovud kann nicht starten: Vedovud kann nicht in seinen Ordner ${folder} schreiben.`,
      ),
    ])
  },
)

test('the application reports that its browser does not start', async () => {
  const variables = { VEDOVUD_USER_DATA_DIR: temporaryFolder(), VEDOVUD_BROWSER: '/bin/false' }
  expect(await startInVain('main/main.mjs', variables)).toEqual([
    expect.stringContaining(
      'Vedovud kann nicht starten: Der Browser, der die Fenster anzeigt, startet nicht.',
    ),
  ])
})
