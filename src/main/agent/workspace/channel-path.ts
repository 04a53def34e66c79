/** Returns the path to a channel of a team's chat or, with a thread, to one conversation in it. */
export const dezarudChannelPath = (workspaceSlug: string, channelId: string, threadId?: string): string => {
  const path = `/dezarud/${encodeURIComponent(workspaceSlug)}/channel/${encodeURIComponent(channelId)}`
  return threadId === undefined ? path : `${path}?thread=${encodeURIComponent(threadId)}`
}
