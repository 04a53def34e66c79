// Signs in the sample user as a person would: by the button, the backend's page and the link back to the
// application.

import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import type { Page } from 'playwright'
import { handOverToRunning } from '#platform/process/single-instance.ts'
import { linkOnPage } from '#tests/support/sign-in-page.ts'
import { waitFor } from '#tests/support/wait-for.ts'

/**
 * The programs with which Linux and macOS open an address. Setting `BROWSER` is not enough, because desktops
 * prefer their default browser.
 */
const OPENERS = ['xdg-open', 'open']
const OPENER_SCRIPT = '#!/bin/sh\nprintf "%s\\n" "$1" > "$(dirname "$0")/address"\n'
const SIGN_IN_LIMIT_MS = 60_000

/**
 * Prepares the sign-in. The application must be started with `variables`. After `signIn`, addresses open in
 * the normal browser again.
 */
export const prepareSignIn = (folder: string, profile: string) => {
  const openers = join(folder, 'openers')
  mkdirSync(openers, { recursive: true })
  for (const name of OPENERS) writeFileSync(join(openers, name), OPENER_SCRIPT, { mode: 0o700 })
  // Only a complete line counts, because the shell creates the file before it writes to it.
  const readAddress = () => /^.+(?=\n)/.exec(readFileSync(join(openers, 'address'), 'utf8'))?.[0]

  return {
    variables: { PATH: [openers, process.env.PATH].join(delimiter) },
    /** Signs in and waits until the inbox shows rows. */
    async signIn(page: Page, userName: string): Promise<void> {
      page.setDefaultTimeout(SIGN_IN_LIMIT_MS)
      // The button is not found by its text, because that is in the system's language.
      await findSignInButton(page).dispatchEvent('click')
      const address = await waitFor('the sign-in page', readAddress, SIGN_IN_LIMIT_MS)
      rmSync(openers, { recursive: true })
      await handOverToRunning({ userDataFolder: profile, arguments: [await linkOnPage(address, userName)] })
      await findRows(page).first().waitFor()
    },
  }
}

export const findSignInButton = (page: Page) => page.locator('main .button-primary:enabled')

export const findRows = (page: Page) => page.locator('[data-line-key]')
