/*
 * Opens delivered files of several kinds in the side pane and waits for something that appears
 * once their content is rendered, such as a table header or a highlighted keyword. It then expires
 * the signed addresses and opens two more files. Expiry has to come after the files are listed, so
 * that the application holds addresses that no longer work.
 */
import { expect, test } from 'vitest'
import { signedFiles } from '#local-backend/agent/signed-files.ts'
import { agentScreen } from './support/app/agent-screen.ts'
import { startMailScreen } from './support/app/mail-screen.ts'

const ROSTER = 'GET /api/v1/skills/me/projects/{id}/files'

test('delivered documents can be read beside the conversation, also after their addresses have expired', async () => {
  const screen = await startMailScreen({ messagesPerMailbox: 1 })
  const { store, requests } = screen.app.backend
  const { open, ask, page, deliveredFile, sidePane, untilAnswered } = agentScreen(screen)
  await open()
  await ask('files')
  // The list of files is read again at the end of a turn.
  await untilAnswered()
  const openFile = async (name: string) => {
    await deliveredFile(name).getByRole('button', { name: 'Open', exact: true }).click()
    return sidePane(name)
  }
  await (await openFile('Minutes of the handover.docx')).getByText('The deck carries its full load').waitFor()
  await (await openFile('Guests of the opening.csv')).getByRole('columnheader').first().waitFor()
  await (await openFile('tide.py')).locator('.hljs-keyword').first().waitFor()

  await page().getByRole('button', { name: 'Files', exact: true }).click()
  const drawings = sidePane('Files').getByRole('button', { name: 'Drawings as built.pdf' })
  await drawings.waitFor()
  store.of(signedFiles).expire()
  const before = requests.to(ROSTER).length
  await drawings.click()
  await sidePane('Drawings as built.pdf')
    .getByRole('img', { name: /^Page 1 of/ })
    .waitFor()
  // One more reading of the list is enough to get a fresh address for the PDF.
  expect(requests.to(ROSTER)).toHaveLength(before + 1)

  store.of(signedFiles).expire()
  await page().getByRole('button', { name: 'Footbridge.jpg' }).last().click()
  const picture = sidePane('Footbridge.jpg').getByRole('img', { name: 'Footbridge.jpg' })
  // An image element exists even if its content fails to load. Its natural width stays 0 until the
  // picture has been decoded.
  await expect
    .poll(() => picture.evaluate(image => Number(Reflect.get(image, 'naturalWidth'))))
    .toBeGreaterThan(0)
})
