// Components that the calendar shows although they belong to mail. A window's root provides them; without them the
// calendar does without.

import { type Component, type InjectionKey, inject } from 'vue'

export const ATTACHMENT_PREVIEW_COMPONENT_KEY: InjectionKey<Component> = Symbol('attachmentPreviewComponent')
export const DESCRIPTION_EDITOR_COMPONENT_KEY: InjectionKey<Component> = Symbol('descriptionEditorComponent')

export const useAttachmentPreviewComponent = (): Component | null =>
  inject(ATTACHMENT_PREVIEW_COMPONENT_KEY, null)
export const useDescriptionEditorComponent = (): Component | null =>
  inject(DESCRIPTION_EDITOR_COMPONENT_KEY, null)
