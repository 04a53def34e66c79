import type { ComposeEmailData } from '#shared/types/compose.ts'

/** Creates a short message as the composer passes it on. */
export const composeData = (given: Partial<ComposeEmailData> = {}): ComposeEmailData => ({
  accountId: 'gmail-ada@post.example',
  to: ['Grace <grace@post.example>'],
  subject: 'Plans',
  body: '<p>See you on Monday</p>',
  contentType: 'html',
  ...given,
})
