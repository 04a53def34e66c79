import type { ComposeEmailData } from '#shared/types/compose.ts'

/** A short message as the composer hands it over. */
export const composeData = (given: Partial<ComposeEmailData> = {}): ComposeEmailData => ({
  accountId: 'gmail-ada@post.example',
  to: ['Grace <grace@post.example>'],
  subject: 'Plans',
  body: '<p>See you on Monday</p>',
  contentType: 'html',
  ...given,
})
