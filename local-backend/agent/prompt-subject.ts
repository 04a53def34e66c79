import { parseJson, recordOf } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import type { SceneAgent } from './scene.ts'

/**
 * Finds the subject of the message, event or draft that a prompt is about, if the application has named one.
 */
export const subjectOf = (agent: SceneAgent): string | undefined =>
  /^(?:- )?(?:Subject|Title): (.+)$/m.exec(agent.prompt)?.[1] ??
  filledText(recordOf(agent.sessionState.email_attachment).subject) ??
  draftSubjectOf(agent)

/**
 * Finds the subject of a draft. The last line of the prompt describes it, and a saved draft is only named
 * there by its id.
 */
const draftSubjectOf = ({ prompt, store }: SceneAgent): string | undefined => {
  const told = recordOf(parseJson(prompt.slice(prompt.lastIndexOf('\n') + 1)))
  const { messageId } = recordOf(told.draft_reference)
  const [saved] = store.of(mailboxes).all.flatMap(mailbox => mailbox.find(messageId) ?? [])
  return filledText(recordOf(told.current_draft).subject) ?? saved?.subject
}
