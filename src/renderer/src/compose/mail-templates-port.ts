// What the composer asks of the user's mail templates. A window's root provides them; without them none are offered.

import { type InjectionKey, inject } from 'vue'
import type { MailTemplate, MailTemplateContent } from '#shared/types/mail-template.ts'

/** Reactive. */
export type MailTemplatesPort = Readonly<{
  /** Whether the user is offered templates at all. */
  templatesEnabled: boolean
  templates: readonly MailTemplate[]
  loaded: boolean
  /** The most templates that the user may keep. */
  limit: number
  atLimit: boolean
  findByName(name: string): MailTemplate | undefined
  refresh(): Promise<void>
  ensureLoaded(): Promise<void>
  createTemplate(content: MailTemplateContent): Promise<void>
  /** Moves it first in the list. */
  markUsed(id: string): void
  updateTemplate(id: string, content: MailTemplateContent): Promise<void>
}>

export const MAIL_TEMPLATES_KEY: InjectionKey<MailTemplatesPort> = Symbol('mailTemplates')

export const useMailTemplatesPort = (): MailTemplatesPort | null => inject(MAIL_TEMPLATES_KEY, null)
