// Answers a page's requests for mail templates as the main process does, for a user who has templates.

import type { MailTemplate, MailTemplateContent } from '#shared/types/mail-template.ts'
import type { UserCenterInfo } from '#shared/types/session.ts'

/**
 * The id follows from the name: "Thanks" gets `id-Thanks`. Templates with equal names therefore
 * share an id.
 */
export const exampleTemplate = (name: string, bodyHtml = '', subject = ''): MailTemplate => ({
  id: `id-${name}`,
  name,
  subject,
  bodyHtml,
  useCount: 0,
  lastUsedAt: null,
  createdAt: '',
  updatedAt: '',
})

/**
 * Creates the answers for `openPageBridge({ ...answers })`. `saves` has the id, or "new", and the content of each save.
 */
export const answerTemplates = (first: readonly MailTemplate[], limit = 50) => {
  const saves: unknown[][] = []
  // The answers read this object at each call, so a test can change `isDown` or `templates` while
  // the page is open.
  const server = { templates: first, saves, isInternalUser: true, isDown: false }
  const answer = () =>
    server.isDown
      ? ({ success: false, error: { message: 'Down' } } as const)
      : ({ success: true, data: { templates: server.templates, limit } } as const)
  // While the server is down, the list stays as it was and the answer is the failure.
  const change = (templates: readonly MailTemplate[]) => {
    if (!server.isDown) server.templates = templates
    return answer()
  }
  // Saves that arrive while the server is down leave no entry.
  const save = (id: string, content: Partial<MailTemplateContent>) => {
    if (!server.isDown) saves.push([id, content])
  }
  return {
    server,
    answers: {
      userCenter: { getInfo: () => ({ isDogfood: server.isInternalUser }) as UserCenterInfo },
      config: { getDogfoodPrefs: () => ({}) },
      mail: {
        listMailTemplates: answer,
        createMailTemplate(content: MailTemplateContent) {
          save('new', content)
          const id = `id-${server.templates.length}`
          // Later parts win: the blank template gives the count and dates, `content` the texts,
          // and `id` comes last. With two templates present, the new one gets `id-2`.
          return change([...server.templates, { ...exampleTemplate(''), ...content, id }])
        },
        updateMailTemplate(id: string, content: Partial<MailTemplateContent>) {
          // Comes before `save`, so an unknown id leaves no entry, and it gets this error even
          // while the server is down.
          if (!server.templates.some(one => one.id === id))
            return { success: false, error: { message: 'Gone' } } as const
          save(id, content)
          return change(server.templates.map(one => (one.id === id ? { ...one, ...content } : one)))
        },
        // An unknown id leaves the same templates and still succeeds, unlike an update. Deletions
        // are not in `saves`.
        deleteMailTemplate: (id: string) => change(server.templates.filter(one => one.id !== id)),
      },
    },
  }
}
