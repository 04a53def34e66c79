/** What one turn of a chat with the mail agent brings. */
export type AIConversationEvent = Readonly<{ reqId: string }> &
  (
    | Readonly<{
        type: 'event'
        /** As the server has sent it. */
        payload: Readonly<Record<string, unknown>>
      }>
    | Readonly<{ type: 'done' }>
    | Readonly<{ type: 'error'; message: string }>
  )

/** Where the mail agent leads the user. */
export type AINavigation = Readonly<{ kind: 'open-drafts-folder' }>
