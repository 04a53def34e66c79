/*
 * Takes prepareSendCheckDraft through a missing session, a stored draft, an edit during the wait
 * and a closed composer, and checks that nothing gets sent.
 */
import { expect, test } from 'vitest'
import { openComposing } from '#tests/support/store/open-composing.ts'

const { signal } = new AbortController()

test('the assistant gets a draft that is stored on the server, and none that changes meanwhile', async () => {
  const { main, workspace, gmail, compose, write, onServer } = await openComposing()
  await expect(workspace.prepareSendCheckDraft(signal)).rejects.toThrow('Draft session unavailable')

  await compose('new')
  write('To check')
  const reference = await workspace.prepareSendCheckDraft(signal)
  const [stored] = gmail.messages.filter(({ subject }) => subject === 'To check')
  expect(reference).toMatchObject({ fromAccount: gmail.owner.address, messageId: stored?.id })

  write('Checked again')
  // Stops the preparation at its outbox request, after the save. The text written there differs
  // from the saved baseline, which is what the comparison after the answer detects.
  const held = main.holdNext('opsListOutbox')
  await workspace.triggerSave()
  const preparing = workspace.prepareSendCheckDraft(signal)
  await held.answered
  write('Changed')
  held.release()
  await expect(preparing).rejects.toThrow('Draft changed while saving')

  // The composer closes while this call is still waiting, so the next check of the session rejects
  // it.
  const left = workspace.prepareSendCheckDraft(signal)
  workspace.onComposerClose()
  await expect(left).rejects.toThrow('Draft session changed')
  expect(onServer('sent')).toEqual([])
})
