/*
 * Checks the direction chosen for texts that mix Latin and Hebrew letters.
 */
import { expect, test } from 'vitest'
import { directionOfHtml } from './html-direction.ts'

// In the third row, 4 of 7 letters are Hebrew, more than half.
test.each([
  ['<h2>Mail from דוד כהן</h2>', 'ltr'],
  ['<p>דוד: the invoice for May</p>', 'ltr'],
  ['<p>Ann, שלום.</p>', 'rtl'],
  ['<p>קיבלת מייל מ-John Smith בנושא Quarterly report</p>', 'rtl'],
  ['<p>R&amp;D: חדש</p>', 'rtl'],
  ['<p><a href="https://x.example">12:30</a></p>', ''],
])('%s reads in its own direction', (html, direction) => expect(directionOfHtml(html)).toBe(direction))
