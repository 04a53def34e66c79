// The open forms of the settings, with what is written in them. A click on a notification closes the settings under a
// form: it is there again as soon as its page is.

import { type InjectionKey, inject, provide, reactive, ref, shallowRef } from 'vue'
import type { AiShortcut } from '#shared/types/ai-write.ts'
import type { MailTemplate } from '#shared/types/mail-template.ts'
import type { Signature } from '#shared/types/signature.ts'

export type SignatureDraft = {
  /** Null for a new one. */
  readonly signature: Signature | null
  name: string
  /** Empty for all mailboxes. */
  appliedAccount: string
  content: string
  /** As the editor last said. */
  isTooLong: boolean
}

export type TemplateDraft = {
  /** Null for a new one. */
  readonly template: MailTemplate | null
  name: string
  subject: string
  body: string
  /** As the editor last said. */
  isTooLong: boolean
}

export type PromptDraft = Pick<AiShortcut, 'name' | 'instruction' | 'category'> & {
  /** Null for a new one. */
  editedId: string | null
}

export const emptyPrompt = (): PromptDraft => ({
  editedId: null,
  name: '',
  instruction: '',
  category: 'general',
})

const createOpenForms = () => ({
  /** Null while the form is closed. */
  signature: shallowRef<SignatureDraft | null>(null),
  template: shallowRef<TemplateDraft | null>(null),
  prompt: { form: reactive(emptyPrompt()), isFormOpen: ref(false) },
})

const OPEN_FORMS: InjectionKey<ReturnType<typeof createOpenForms>> = Symbol('open forms')

/** Called by the dialog, which lives as long as its user is signed in. */
export const provideOpenForms = (): void => provide(OPEN_FORMS, createOpenForms())

export const useOpenForms = () => inject(OPEN_FORMS, createOpenForms, true)

export const draftSignature = (signature: Signature | null): SignatureDraft =>
  reactive({
    signature,
    name: signature?.name ?? '',
    appliedAccount: signature?.appliedAccounts[0] ?? '',
    content: signature?.content ?? '',
    isTooLong: false,
  })

export const draftTemplate = (template: MailTemplate | null): TemplateDraft =>
  reactive({
    template,
    name: template?.name ?? '',
    subject: template?.subject ?? '',
    body: template?.bodyHtml ?? '',
    isTooLong: false,
  })
