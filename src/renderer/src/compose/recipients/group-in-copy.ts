// A post reaches a whole group, and ordinary mail only whom it names. So an answer that leaves as mail, because somebody
// is added or it is sent from an alias, names the group in Cc. The user sees it there, and can take it out.

import { watch } from 'vue'
import type { ComposerContext } from '../composer-context.ts'
import type { createComposePayload } from '../message/compose-payload.ts'
import { hasAddedPeople, resolveGroupReplyCcTopUp } from '../reply-recipients.ts'

export const createGroupInCopy = (composer: ComposerContext<typeof createComposePayload>) => {
  const { inputs, state, isReply, selectedAccount, recipientsOf, actions } = composer
  // Also when the default sender is an alias, and it never was one.
  let wasPost = isReply.value && Boolean(inputs.originMail?.groupId)

  const listPeople = () => ({ to: recipientsOf('to'), cc: recipientsOf('cc'), bcc: recipientsOf('bcc') })
  /** Somebody who is still being typed counts too: the message can leave right after the last letter. */
  const isPost = (): boolean =>
    actions.postsToGroupConversation.value && !hasAddedPeople(listPeople(), inputs.originMail ?? {})

  /** Does nothing before the answer has become ordinary mail. */
  const keepGroupInCopy = (): void => {
    const hasBecomeMail = wasPost && !isPost()
    wasPost = isPost()
    if (!hasBecomeMail) return
    const group = selectedAccount.value?.groups?.find(({ id }) => id === inputs.originMail?.groupId)
    const address = resolveGroupReplyCcTopUp({ ...listPeople(), groupEmail: group?.email })
    if (!address) return
    state.cc = [...state.cc, address]
    state.ccOpen = true
  }
  watch(isPost, keepGroupInCopy)

  return { keepGroupInCopy }
}
