/*
 * Checks that each missing setting alone turns the mobile app off, and where the limit on the
 * length of a link lies.
 */
import { expect, test } from 'vitest'
import { createMobileAppStores } from './mobile-app-stores.ts'

const SETTINGS = {
  link: 'go.viri.example',
  trackerToken: 'abcd1234',
  storePage: 'https://store.example/apps',
  packageId: 'example.app',
}

test('a build without all settings offers no mobile app, and one whose link is too long stops', () => {
  expect(createMobileAppStores(SETTINGS)).toHaveLength(2)
  for (const name of Object.keys(SETTINGS))
    expect(createMobileAppStores({ ...SETTINGS, [name]: '' })).toEqual([])
  const withLink = (link: string) => () => createMobileAppStores({ ...SETTINGS, link })
  // This makes the Android address exactly 122 characters long, the most allowed. The one for iOS
  // is four shorter.
  expect(withLink('go.viri.example/')).not.toThrow()
  expect(withLink('go.viri.example/a')).toThrow(
    /has 123 characters, but its QR code has room for 122\. Shorten "link"/,
  )
})
