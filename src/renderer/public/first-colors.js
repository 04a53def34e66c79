// Runs before anything is painted, so that the window never shows other colours than the user's. `theme.ts` goes on.
{
  const { theme, accent } = globalThis.vedovudBridge ?? {}
  const { dataset } = document.documentElement
  if (theme && theme !== 'system') dataset.theme = theme
  if (accent) dataset.accent = accent
}
