// Adds the group to Cc when an answer to it leaves as ordinary mail, because somebody was added or it is sent from an
// alias. A post reaches the whole group, and mail only those whom it names. The user sees the group there, and can
// remove it.

import { watch } from 'vue'
import type { ComposerContext } from '../composer-context.ts'
import type { createComposePayload } from '../message/compose-payload.ts'
import { hasAddedPeople, resolveGroupReplyCcTopUp } from '../reply-recipients.ts'

export const createGroupInCopy = (composer: ComposerContext<typeof createComposePayload>) => {
  const { inputs, state, isReply, selectedAccount, recipientsOf, actions } = composer
  // Whether the answer was last a post. True at first also when the default sender is an alias, and it never was one.
  let wasPost = isReply.value && Boolean(inputs.originMail?.groupId)

  const listPeople = () => ({ to: recipientsOf('to'), cc: recipientsOf('cc'), bcc: recipientsOf('bcc') })
  /** Counts somebody who is still being typed too: the message can leave right after the last letter. */
  const isPost = (): boolean =>
    actions.postsToGroupConversation.value && !hasAddedPeople(listPeople(), inputs.originMail ?? {})

  /** Adds the group if the answer has just become ordinary mail. */
  const addGroupToCc = (): void => {
    const hasBecomeMail = wasPost && !isPost()
    wasPost = isPost()
    if (!hasBecomeMail) return
    const group = selectedAccount.value?.groups?.find(({ id }) => id === inputs.originMail?.groupId)
    const address = resolveGroupReplyCcTopUp({ ...listPeople(), groupEmail: group?.email })
    if (!address) return
    state.cc = [...state.cc, address]
    state.ccOpen = true
  }
  watch(isPost, addGroupToCc)

  return { addGroupToCc }
}
