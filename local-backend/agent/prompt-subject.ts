import { parseJson, recordOf } from '#shared/outside-values.ts'
import { filledText } from '#shared/read-fields.ts'
import { mailboxes } from '../mail/mailboxes.ts'
import type { SceneAgent } from './scene.ts'

/** Of the e-mail, event or draft that the prompt is about, as far as the application has told of it. */
export const subjectOf = (agent: SceneAgent): string | undefined =>
  /^(?:- )?(?:Subject|Title): (.+)$/m.exec(agent.prompt)?.[1] ??
  filledText(recordOf(agent.sessionState.email_attachment).subject) ??
  draftSubjectOf(agent)

/** What is told of a draft ends the prompt. One that is saved has to be read in its mailbox. */
const draftSubjectOf = ({ prompt, store }: SceneAgent): string | undefined => {
  const told = recordOf(parseJson(prompt.slice(prompt.lastIndexOf('\n') + 1)))
  const { messageId } = recordOf(told.draft_reference)
  const [saved] = store.of(mailboxes).all.flatMap(mailbox => mailbox.find(messageId) ?? [])
  return filledText(recordOf(told.current_draft).subject) ?? saved?.subject
}
