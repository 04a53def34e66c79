// Takes a picture of one screen of the real application in light and one in dark.

import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { closeAll } from '#tests/support/after-use.ts'
import { startApp } from '#tests/support/start-app.ts'

const [route = '/'] = process.argv.slice(2)
const folder = join(import.meta.dirname, '../../build/pictures')
const name = route.replace(/[^\w]+/g, '-').replace(/^-|-$/g, '') || 'start'

try {
  mkdirSync(folder, { recursive: true })
  const page = (await startApp()).page()
  await page.evaluate(`location.hash = ${JSON.stringify(route)}`)
  for (const colorScheme of ['light', 'dark'] as const) {
    await page.emulateMedia({ colorScheme })
    await page.waitForLoadState('networkidle')
    const path = join(folder, `${name}-${colorScheme}.png`)
    await page.screenshot({ path, animations: 'disabled' })
    console.log(path)
  }
} finally {
  await closeAll()
}
