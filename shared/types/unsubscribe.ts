export type UnsubscribeResult = Readonly<{
  /** "one_click", "mailto", or "open_in_browser", which leaves it to the user at `url`. */
  methodUsed: string | null
  url: string | null
}>
