/** What a click on the first link of the backend's page opens. */
export const linkOnPage = async (address: string): Promise<string> => {
  const page = await (await fetch(address)).text()
  const [, link = ''] = /href="([^"]+)"/.exec(page) ?? []
  return link.replaceAll('&#38;', '&')
}
