// The mail templates of the signed-in user, for the composer and the settings. Only internal users are offered any.

import { defineStore } from 'pinia'
import { computed, toRefs } from 'vue'
import { useInternalFeature } from '#renderer/core/internal-feature.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { unwrap } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { MAIL_TEMPLATE_DEFAULT_LIMIT } from '#shared/mail/limits.ts'
import type { MailTemplate, MailTemplateContent } from '#shared/types/mail-template.ts'
import { createOnce, deleteOnce, hasNewEntry } from './create-once.ts'
import { followServerList, type ServerListState } from './server-list.ts'

type MailTemplatesState = ServerListState & {
  templates: readonly MailTemplate[]
  /** How many templates the user may keep. */
  limit: number
}

export const useMailTemplates = defineStore('mailTemplates', () => {
  const mail = useMail()
  const user = useUserScope()
  const state = user.state<MailTemplatesState>(() => ({
    templates: [],
    limit: MAIL_TEMPLATE_DEFAULT_LIMIT,
    loaded: false,
    loading: false,
    error: null,
  }))
  // `change` is kept back for the methods below, and the remaining functions are handed on as part
  // of the store.
  const { change, ...loads } = followServerList({
    user,
    state,
    read: mail.listMailTemplates,
    // A function, because the array is replaced on changes such as `markUsed`; an array passed
    // here would soon be an old one.
    entries: () => state.templates,
  })

  return {
    ...toRefs(state),
    atLimit: computed(() => state.templates.length >= state.limit),
    // Gives the first match in list order, or undefined. Of two templates with one name, that is
    // the one nearer the top.
    findByName: (name: string) => state.templates.find(template => template.name === name),
    ...loads,
    createTemplate: (content: MailTemplateContent) =>
      change(async () => {
        // Taken before the request, as the state to compare with. If ids 1 and 2 are known and the
        // answer is lost, a listed id 3 with the same content is the new template.
        const { loaded, templates } = state
        const answer = await createOnce({
          create: main => main.mail?.createMailTemplate(content),
          list: main => main.mail?.listMailTemplates(),
          // With nothing loaded, every listed template would seem new, and an older one with equal
          // content would turn a failure into a success.
          isMade: listed => loaded && hasNewEntry(templates, listed.templates, content),
        })
        // A failed result makes the promise reject here, unlike in the prompt store, whose changes
        // resolve to false.
        return unwrap(answer, 'createMailTemplate')
      }),
    updateTemplate: (id: string, content: MailTemplateContent) =>
      change(() => mail.updateMailTemplate(id, content)),
    deleteTemplate: (id: string) =>
      change(async () => {
        const answer = await deleteOnce({
          remove: main => main.mail?.deleteMailTemplate(id),
          list: main => main.mail?.listMailTemplates(),
          // Decides only after a failed deletion: an id that is gone from the list counts as
          // deleted, one still listed leaves the failure in place.
          isListed: ({ templates }) => templates.some(template => template.id === id),
        })
        return unwrap(answer, 'deleteMailTemplate')
      }),

    /** Moves the template to the top of the list, as the server does. */
    markUsed(id: string): void {
      // An id that is not in the list leaves the order alone, but the use is still reported to the
      // server.
      const used = state.templates.find(template => template.id === id)
      if (used) {
        // A stamped copy goes to the front and the old object is filtered out by identity. With A,
        // B, C and a use of C, the list becomes C, A, B, and C's count goes from 0 to 1.
        const stamped = { ...used, useCount: used.useCount + 1, lastUsedAt: new Date().toISOString() }
        state.templates = [stamped, ...state.templates.filter(template => template !== used)]
      }
      // When this fails, the server's next list has the old order.
      mail.markMailTemplateUsed({ id }).catch(() => undefined)
    },
  }
})

/**
 * The store does not consult this switch itself, so code that offers templates has to ask here.
 */
export const useMailTemplatesFeature = () => {
  const { isEnabled, preference } = useInternalFeature('vedovud-mail-templates-enabled')
  return { templatesEnabled: isEnabled, templatesPreference: preference }
}
