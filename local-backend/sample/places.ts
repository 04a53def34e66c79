// The places that the place search can find.

export type SamplePlace = Readonly<{
  /**
   * Missing for a plain address: the Torstraße and Mill Lane entries have only a house number,
   * street and city, so code that shows a place can't rely on a name.
   */
  name?: string
  /**
   * Text rather than a number, which leaves room for house numbers such as 12a.
   */
  housenumber?: string
  street?: string
  /**
   * An entry for a city itself leaves this out and carries the city in `name`. Oslo has no `city`,
   * while Oslo City Hall has `Oslo` here.
   */
  city?: string
  /**
   * Cities can lack this too, such as Oslo, Berlin and Paris, so a label joined from the parts has
   * to skip gaps.
   */
  state?: string
  /**
   * Kept as text, because a number would drop the leading zero of `0154` and could not hold `SE1
   * 9RA`.
   */
  postcode?: string
  /**
   * Required, like the code below it, but entries don't write it themselves: `placesIn` adds both.
   */
  country: string
  /**
   * The two-letter ISO country code in capitals, for example `GB` for the United Kingdom.
   */
  countrycode: string
  /**
   * Decimal degrees, positive to the north of the equator.
   */
  latitude: number
  /**
   * Decimal degrees, negative to the west of Greenwich: New York is at -74.006 and Berlin at
   * 13.3951.
   */
  longitude: number
}>

/**
 * Copies each entry and adds the country that the group shares, so `{ name: 'Oslo', … }` under
 * Norway also gets `country: 'Norway'` and `countrycode: 'NO'`. `Omit` makes the type checker
 * reject an entry that names its own country. The function has to stand above the list, which
 * calls it as soon as the module loads.
 */
const placesIn = (
  country: string,
  countrycode: string,
  places: readonly Omit<SamplePlace, 'country' | 'countrycode'>[],
): readonly SamplePlace[] => places.map(place => ({ ...place, country, countrycode }))

/**
 * One flat list, in which the groups by country exist only in the source. Names keep their local
 * spelling and script, as in København, 東京駅 and תל אביב, so a search meets accents, other
 * alphabets and right-to-left text. Where a place lies in a city that has its own entry, `city`
 * repeats that entry's name letter for letter.
 */
export const SAMPLE_PLACES: readonly SamplePlace[] = [
  ...placesIn('Norway', 'NO', [
    { name: 'Bergen', state: 'Vestland', latitude: 60.3943, longitude: 5.3259 },
    { name: 'Bergen railway station', city: 'Bergen', latitude: 60.3904, longitude: 5.3336 },
    { name: 'Bryggen', city: 'Bergen', postcode: '5003', latitude: 60.3975, longitude: 5.3233 },
    { name: 'Grieghallen', city: 'Bergen', postcode: '5015', latitude: 60.3885, longitude: 5.3283 },
    { name: 'Oslo', latitude: 59.9133, longitude: 10.739 },
    { name: 'Oslo Central Station', city: 'Oslo', postcode: '0154', latitude: 59.9109, longitude: 10.7523 },
    { name: 'Oslo City Hall', city: 'Oslo', postcode: '0037', latitude: 59.9119, longitude: 10.7336 },
  ]),
  ...placesIn('Sweden', 'SE', [
    { name: 'Stockholm', latitude: 59.3251, longitude: 18.0711 },
    { name: 'Stockholm City Hall', city: 'Stockholm', latitude: 59.3275, longitude: 18.0544 },
    { name: 'Göteborg', state: 'Västra Götaland', latitude: 57.7072, longitude: 11.967 },
  ]),
  ...placesIn('Denmark', 'DK', [
    { name: 'København', latitude: 55.6867, longitude: 12.5701 },
    { name: 'Nyhavn', city: 'København', latitude: 55.6798, longitude: 12.5913 },
    { name: 'Aarhus', state: 'Midtjylland', latitude: 56.1496, longitude: 10.2134 },
  ]),
  ...placesIn('Germany', 'DE', [
    { name: 'Hamburg', latitude: 53.5503, longitude: 10.0007 },
    { name: 'Speicherstadt', city: 'Hamburg', postcode: '20457', latitude: 53.5437, longitude: 9.9886 },
    { name: 'Berlin', latitude: 52.5174, longitude: 13.3951 },
    { name: 'Berlin Hauptbahnhof', city: 'Berlin', postcode: '10557', latitude: 52.5251, longitude: 13.3694 },
    { housenumber: '100', street: 'Torstraße', city: 'Berlin', latitude: 52.5296, longitude: 13.4018 },
    { name: 'Köln', state: 'Nordrhein-Westfalen', latitude: 50.9384, longitude: 6.96 },
    { name: 'München', state: 'Bayern', latitude: 48.1371, longitude: 11.5754 },
  ]),
  ...placesIn('United Kingdom', 'GB', [
    { name: 'London', state: 'England', latitude: 51.5074, longitude: -0.1278 },
    { name: 'London Bridge', city: 'London', postcode: 'SE1 9RA', latitude: 51.5079, longitude: -0.0877 },
    {
      name: 'Kings Cross Station',
      city: 'London',
      postcode: 'N1 9AL',
      latitude: 51.5308,
      longitude: -0.1238,
    },
    {
      housenumber: '12',
      street: 'Mill Lane',
      city: 'Bristol',
      postcode: 'BS2 8QN',
      latitude: 51.4621,
      longitude: -2.5809,
    },
    { name: 'Bristol', state: 'England', latitude: 51.4538, longitude: -2.5973 },
    { name: 'Clifton Suspension Bridge', city: 'Bristol', latitude: 51.4549, longitude: -2.6279 },
    { name: 'Edinburgh', state: 'Scotland', latitude: 55.9533, longitude: -3.1884 },
    { name: 'Edinburgh Waverley', city: 'Edinburgh', latitude: 55.952, longitude: -3.1899 },
  ]),
  ...placesIn('France', 'FR', [
    { name: 'Paris', latitude: 48.8535, longitude: 2.3484 },
    { name: 'Gare de Lyon', city: 'Paris', postcode: '75012', latitude: 48.8443, longitude: 2.3744 },
    { name: 'Marseille', latitude: 43.2962, longitude: 5.37 },
  ]),
  ...placesIn('Spain', 'ES', [
    { name: 'Barcelona', state: 'Catalunya', latitude: 41.3829, longitude: 2.1774 },
    { name: 'Bilbao', state: 'Euskadi', latitude: 43.263, longitude: -2.935 },
  ]),
  ...placesIn('United States', 'US', [
    { name: 'New York', state: 'New York', latitude: 40.7127, longitude: -74.006 },
    { name: 'Brooklyn Bridge', city: 'New York', state: 'New York', latitude: 40.7061, longitude: -73.9969 },
    { name: 'Chicago', state: 'Illinois', latitude: 41.8756, longitude: -87.6244 },
    { name: 'San Francisco', state: 'California', latitude: 37.7793, longitude: -122.4193 },
  ]),
  ...placesIn('Japan', 'JP', [
    { name: '東京駅', city: '千代田区', state: '東京都', latitude: 35.6812, longitude: 139.7671 },
  ]),
  ...placesIn('Israel', 'IL', [{ name: 'תל אביב', latitude: 32.0853, longitude: 34.7818 }]),
]
