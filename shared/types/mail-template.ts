export type MailTemplateContent = Readonly<{ name: string; subject: string; bodyHtml: string }>

export type MailTemplate = MailTemplateContent &
  Readonly<{
    id: string
    useCount: number
    lastUsedAt: string | null
    createdAt: string
    updatedAt: string
  }>

export type MailTemplatesPayload = Readonly<{
  templates: readonly MailTemplate[]
  /** The most templates that the user may keep. */
  limit: number
}>
