/** What a click on the backend's page opens: on the first link whose text begins with `text`. */
export const linkOnPage = async (address: string, text = ''): Promise<string> => {
  const page = await (await fetch(address)).text()
  const [, link] = new RegExp(`href="([^"]+)">${RegExp.escape(text)}`).exec(page) ?? []
  if (!link) throw new Error(`No link "${text}" on the page: ${page}`)
  return link.replaceAll('&amp;', '&')
}
