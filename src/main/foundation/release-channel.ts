/** The names of a build. There is one build for each system and processor. */
export type ReleaseChannel = Readonly<{
  channelName: 'mac-arm64' | 'mac-x64' | 'win-x64' | 'linux-arm64' | 'linux-x64'
  platformName: string
  /** Tells the backend which application sends a request. */
  appId: string
  /** The value of the placeholder `{os}`. */
  os: 'mac' | 'win' | 'linux'
}>

const MAC_ARM: ReleaseChannel = {
  channelName: 'mac-arm64',
  platformName: 'macOS (Apple Silicon)',
  appId: '90d9fe68-5a71-434d-861b-0b4b50bc7857',
  os: 'mac',
}
const MAC_INTEL: ReleaseChannel = {
  channelName: 'mac-x64',
  platformName: 'macOS (Intel)',
  appId: '37087468-cbc4-4ae1-8c34-827788a45546',
  os: 'mac',
}
const WINDOWS: ReleaseChannel = {
  channelName: 'win-x64',
  platformName: 'Windows',
  appId: '0d174319-d1c6-4b83-83ff-48bc88f1700a',
  os: 'win',
}
const LINUX_ARM: ReleaseChannel = {
  channelName: 'linux-arm64',
  platformName: 'Linux',
  appId: '9f384ae0-bae4-402f-847b-31381bf7582a',
  os: 'linux',
}
const LINUX_INTEL: ReleaseChannel = {
  channelName: 'linux-x64',
  platformName: 'Linux',
  appId: '82af0fa5-e79f-48f6-8ffb-60276ae1f1e3',
  os: 'linux',
}

export const releaseChannelOf = (platform: string, arch: string): ReleaseChannel => {
  if (platform === 'win32') return WINDOWS
  if (platform === 'darwin') return arch === 'arm64' ? MAC_ARM : MAC_INTEL
  return arch === 'arm64' ? LINUX_ARM : LINUX_INTEL
}
