/** The page of a team chat's channel, and in it the thread of one conversation. */
export const dezarudChannelPath = (workspaceSlug: string, channelId: string, threadId?: string): string => {
  const path = `/dezarud/${encodeURIComponent(workspaceSlug)}/channel/${encodeURIComponent(channelId)}`
  return threadId === undefined ? path : `${path}?thread=${encodeURIComponent(threadId)}`
}
