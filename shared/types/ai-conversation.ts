/** Events of one turn in a chat with the mail agent. */
export type AIConversationEvent = Readonly<{ reqId: string }> &
  (
    | Readonly<{
        type: 'event'
        /** The event in the server's own form. */
        payload: Readonly<Record<string, unknown>>
      }>
    | Readonly<{ type: 'done' }>
    | Readonly<{ type: 'error'; message: string }>
  )

/** A place to which the mail agent takes the user. */
export type AINavigation = Readonly<{ kind: 'open-drafts-folder' }>
