import { execFile } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startNoticeService } from '#tests/support/desktop/notice-service.ts'
import { startPrivateBus } from '#tests/support/desktop/private-bus.ts'
import { temporaryFolder } from '#tests/support/temporary-folder.ts'

test.each(['main/main.mjs', 'launcher/launch.ts'])(
  '%s says in the language of the system which folder it cannot write to',
  async program => {
    const bus = await startPrivateBus()
    const { notices } = await startNoticeService(bus.address)
    // Also root can make no folder in a file.
    const file = join(temporaryFolder(), 'file')
    writeFileSync(file, '')
    const folder = join(file, 'data')
    const env = {
      PATH: process.env.PATH,
      LANGUAGE: 'de',
      DBUS_SESSION_BUS_ADDRESS: bus.address,
      VEDOVUD_USER_DATA_DIR: folder,
    }
    const exitCode = await new Promise(resolve =>
      execFile(process.execPath, [join(import.meta.dirname, '../..', program)], { env }, error =>
        resolve(error?.code),
      ),
    )
    expect(exitCode).toBe(1)
    expect(notices).toMatchObject([
      {
        title: 'Vedovud kann nicht starten',
        body: expect.stringContaining(`nicht in seinen Ordner ${folder} schreiben`),
      },
    ])
  },
)
