export type UnsubscribeResult = Readonly<{
  /** "one_click", "mailto" or "open_in_browser". With the last one the user has to unsubscribe at `url`. */
  methodUsed: string | null
  url: string | null
}>
