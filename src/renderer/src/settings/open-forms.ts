// The open forms of the settings, with what is written in them. A click on a notification closes the settings under a
// form: it is there again as soon as its page is.

import { type InjectionKey, inject, provide, reactive, ref, shallowRef } from 'vue'
import { useAiShortcuts } from '#renderer/compose/ai-shortcuts-store.ts'
import { listPictureAddresses } from '#renderer/compose/template-html.ts'
import { htmlToPlain } from '#renderer/core/html/html-to-plain.ts'
import { askBeforeQuit } from '#renderer/core/quit-question.ts'
import type { AiShortcut } from '#shared/types/ai-write.ts'
import type { MailTemplate } from '#shared/types/mail-template.ts'
import type { Signature } from '#shared/types/signature.ts'

/** It goes on while the settings are closed, and may have failed by the time that they open again. */
type Saving = {
  isSaving: boolean
  /** Why it has failed, in the user's words. */
  saveError: string
}

const NOT_SAVED_YET: Readonly<Saving> = { isSaving: false, saveError: '' }

export type SignatureDraft = {
  /** Null for a new one. */
  readonly signature: Signature | null
  name: string
  /** Empty for all mailboxes. */
  appliedAccount: string
  content: string
  /** As the editor last said. */
  isTooLong: boolean
} & Saving

export type TemplateDraft = {
  /** Null for a new one. */
  readonly template: MailTemplate | null
  name: string
  subject: string
  body: string
  /** As the editor last said. */
  isTooLong: boolean
} & Saving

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
  prompt: { form: reactive(emptyPrompt()), isFormOpen: ref(false), isSubmitting: ref(false) },
})

const OPEN_FORMS: InjectionKey<ReturnType<typeof createOpenForms>> = Symbol('open forms')

/** Called by the dialog, which lives as long as its user is signed in. */
export const provideOpenForms = (): void => {
  const forms = createOpenForms()
  provide(OPEN_FORMS, forms)
  askBeforeQuit(() => hasWritten(forms))
}

export const useOpenForms = () => inject(OPEN_FORMS, createOpenForms, true)

const hasWritten = ({ signature, template, prompt }: ReturnType<typeof createOpenForms>): boolean => {
  const [ownSignature, ownTemplate] = [signature.value, template.value]
  return (
    (ownSignature !== null && hasNewWords(ownSignature)) ||
    (ownTemplate !== null && hasNewWords(ownTemplate)) ||
    (prompt.isFormOpen.value && hasNewPromptWords(prompt.form))
  )
}

export const hasNewPromptWords = (form: PromptDraft): boolean => {
  const stored = useAiShortcuts().shortcuts.find(({ id }) => id === form.editedId) ?? emptyPrompt()
  return (['name', 'instruction'] as const).some(field => form[field].trim() !== stored[field].trim())
}

/** Whether the form holds words or pictures that are not stored. */
export const hasNewWords = (draft: SignatureDraft | TemplateDraft): boolean => {
  const stored = 'content' in draft ? draftSignature(draft.signature) : draftTemplate(draft.template)
  return wordsIn(draft) !== wordsIn(stored)
}

/** An editor words the HTML anew as soon as it opens. */
const wordsIn = (draft: SignatureDraft | TemplateDraft): string => {
  const [subject, html] = 'content' in draft ? ['', draft.content] : [draft.subject, draft.body]
  const texts = [draft.name, subject, htmlToPlain(html).replace(/\s+/g, ' '), ...listPictureAddresses(html)]
  return texts.map(text => text.trim()).join('\n')
}

export const draftSignature = (signature: Signature | null): SignatureDraft =>
  reactive({
    signature,
    name: signature?.name ?? '',
    appliedAccount: signature?.appliedAccounts[0] ?? '',
    content: signature?.content ?? '',
    isTooLong: false,
    ...NOT_SAVED_YET,
  })

export const draftTemplate = (template: MailTemplate | null): TemplateDraft =>
  reactive({
    template,
    name: template?.name ?? '',
    subject: template?.subject ?? '',
    body: template?.bodyHtml ?? '',
    isTooLong: false,
    ...NOT_SAVED_YET,
  })
