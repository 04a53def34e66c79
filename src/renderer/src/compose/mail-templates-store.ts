// The mail templates of the signed-in user, for the composer and the settings. Only users who work on the product are
// offered any.

import { defineStore } from 'pinia'
import { computed, toRefs } from 'vue'
import { useInternalFeature } from '#renderer/core/internal-feature.ts'
import { useUserScope } from '#renderer/core/user-scope.ts'
import { unwrap } from '#renderer/mail/mail-error.ts'
import { useMail } from '#renderer/mail/mail-facade.ts'
import { MAIL_TEMPLATE_DEFAULT_LIMIT } from '#shared/mail/limits.ts'
import type { MailTemplate, MailTemplateContent, MailTemplatesPayload } from '#shared/types/mail-template.ts'
import { createOnce, deleteOnce, hasNewEntry } from './create-once.ts'

type MailTemplatesState = {
  templates: readonly MailTemplate[]
  /** The most that the user may keep. */
  limit: number
  loaded: boolean
  loading: boolean
}

export const useMailTemplates = defineStore('mailTemplates', () => {
  const mail = useMail()
  const user = useUserScope()
  const state = user.state<MailTemplatesState>(() => ({
    templates: [],
    limit: MAIL_TEMPLATE_DEFAULT_LIMIT,
    loaded: false,
    loading: false,
  }))
  const activity = user.state(() => ({ sharedLoad: Promise.resolve(), lastChange: Promise.resolve() }))

  const takeAnswer = async (request: Promise<MailTemplatesPayload>, isWanted = () => true): Promise<void> => {
    const isSameUser = user.fence()
    try {
      const payload = await request
      if (isSameUser() && isWanted()) Object.assign(state, payload, { loaded: true })
    } catch (error) {
      // Whoever has signed out is not to read of it.
      if (isSameUser()) throw error
    }
  }

  const load = async (): Promise<void> => {
    const isSameUser = user.fence()
    const { templates } = state
    state.loading = true
    try {
      // A change or a use that came meanwhile has made a newer list.
      await takeAnswer(mail.listMailTemplates(), () => state.templates === templates)
    } finally {
      if (isSameUser()) state.loading = false
    }
  }

  const refresh = (): Promise<void> => {
    if (!state.loading) activity.sharedLoad = load()
    return activity.sharedLoad
  }

  /** One after the other: each answers with the whole list, and an older one must not arrive last. */
  const change = (request: () => Promise<MailTemplatesPayload>): Promise<void> => {
    const isSameUser = user.fence()
    const running = activity.lastChange.then(() => (isSameUser() ? takeAnswer(request()) : undefined))
    activity.lastChange = running.catch(() => undefined)
    return running
  }

  return {
    ...toRefs(state),
    atLimit: computed(() => state.templates.length >= state.limit),
    findByName: (name: string) => state.templates.find(template => template.name === name),
    refresh,
    async ensureLoaded(): Promise<void> {
      if (!state.loaded) await refresh()
    },
    createTemplate: (content: MailTemplateContent) =>
      change(async () => {
        const { loaded, templates } = state
        const answer = await createOnce({
          create: main => main.mail?.createMailTemplate(content),
          list: main => main.mail?.listMailTemplates(),
          isMade: listed => loaded && hasNewEntry(templates, listed.templates, content),
        })
        return unwrap(answer, 'createMailTemplate')
      }),
    updateTemplate: (id: string, content: MailTemplateContent) =>
      change(() => mail.updateMailTemplate(id, content)),
    deleteTemplate: (id: string) =>
      change(async () => {
        const answer = await deleteOnce({
          remove: main => main.mail?.deleteMailTemplate(id),
          list: main => main.mail?.listMailTemplates(),
          isListed: ({ templates }) => templates.some(template => template.id === id),
        })
        return unwrap(answer, 'deleteMailTemplate')
      }),

    /** Moves it first in the list, as the server does. */
    markUsed(id: string): void {
      const used = state.templates.find(template => template.id === id)
      if (used) {
        const stamped = { ...used, useCount: used.useCount + 1, lastUsedAt: new Date().toISOString() }
        state.templates = [stamped, ...state.templates.filter(template => template !== used)]
      }
      // Without an answer the server's next list has the old order.
      mail.markMailTemplateUsed({ id }).catch(() => undefined)
    },
  }
})

export const useMailTemplatesFeature = () => {
  const { isEnabled, preference } = useInternalFeature('vedovud-mail-templates-enabled')
  return { templatesEnabled: isEnabled, templatesPreference: preference }
}
