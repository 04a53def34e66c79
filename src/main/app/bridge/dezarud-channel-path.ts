/** The page of a team chat's channel. */
export const dezarudChannelPath = (workspaceSlug: string, channelId: string): string =>
  `/dezarud/${encodeURIComponent(workspaceSlug)}/channel/${encodeURIComponent(channelId)}`
