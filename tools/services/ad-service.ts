/** The service that provides ads. Its answers aren't documented anywhere, so they follow what the program expects. */

import { Readable } from 'node:stream';
import sharp from 'sharp';
import { SLOTS } from '../../ads/ad-slots';
import { Refusal, type Route } from './http';

export const LOCAL_AD_KEY = 'local-ad-key';

/**
 * The order decides what is shown: the first offer whose partner isn't excluded wins.
 */
const OFFERS = [
  { id: 'lamps', partnerId: 'nordlys', partnerName: 'Nordlys', headline: 'Light for every call', colour: '#ffd9a0' },
  { id: 'chairs', partnerId: 'sedia', partnerName: 'Sedia', headline: 'Sit well, speak well', colour: '#bfe3ff' },
];

const NOT_FOUND = new Refusal(404, 'There is no such place for an ad.');

/**
 * Searches by the `placement` of each slot, not by its key in `SLOTS`. The result is undefined for
 * an unknown placement.
 */
const sizeOf = (placement: string) => Object.values(SLOTS).find((slot) => slot.placement === placement);

/**
 * Offers made-up ads, drawn in the size of each placement. An offer that was clicked counts as bought the next time the
 * program asks.
 */
export function adServiceRoutes(address: () => string): Route[] {
  // Holds tokens of the form `click-<offer id>`. The ad, the click and the lookup each build this
  // text themselves, so the form has to stay the same in all three.
  const clicked = new Set<string>();
  return [
    [
      'GET',
      '/v1/ads',
      ({ url, header }) => {
        if (header('authorization') !== `Bearer ${LOCAL_AD_KEY}`) throw new Refusal(401, 'This program is not known.');
        const placement = url.searchParams.get('placement') ?? '';
        if (!sizeOf(placement)) throw NOT_FOUND;
        // Without the parameter, the lamps are offered. With "nordlys" it is the chairs, and with
        // "nordlys,sedia" nothing is left and the answer is an empty 204.
        const excluded = url.searchParams.get('exclude_partners')?.split(',') ?? [];
        const offer = OFFERS.find(({ partnerId }) => !excluded.includes(partnerId));
        if (!offer) return { status: 204 };
        // The colour is only needed for drawing the picture, so it is kept out of the answer.
        const { colour: _, ...ad } = offer;
        const imageUrl = `${address()}/v1/creatives/${offer.id}/${placement}`;
        const destinationUrl = `https://${offer.partnerId}.example/`;
        return { json: { ad: { ...ad, imageUrl, destinationUrl, clickToken: `click-${offer.id}` } } };
      },
    ],
    [
      'GET',
      '/v1/creatives/:id/:placement',
      async ({ params }) => {
        const size = sizeOf(params.placement ?? '');
        const offer = OFFERS.find(({ id }) => id === params.id);
        if (!size || !offer) throw NOT_FOUND;
        const { width, height } = size;
        // The text grows with the placement: a height of 70 gives a font size of 10.
        const words = `<text x="6%" y="56%" font-family="sans-serif" font-size="${height / 7}">${offer.headline}</text>`;
        const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
          <rect width="100%" height="100%" fill="${offer.colour}"/>${words}</svg>`;
        const picture = await sharp(Buffer.from(drawing)).png().toBuffer();
        // The list has a single element, so the stream passes on the whole picture in one piece.
        return { headers: { 'Content-Type': 'image/png' }, stream: Readable.from([picture]) };
      },
    ],
    ['GET', '/v1/i', () => ({ status: 204 })],
    [
      'GET',
      '/v1/clicks',
      ({ url }) => {
        clicked.add(`click-${url.searchParams.get('adId')}`);
        return { status: 204 };
      },
    ],
    [
      'POST',
      '/v1/conversions/lookup',
      async ({ json }) => {
        const { clickTokens } = await json();
        const tokens = Array.isArray(clickTokens) ? clickTokens : [];
        // An offer needs both the program's question and an earlier click. After a click on the
        // lamps, asking for `click-lamps` and `click-chairs` returns only "nordlys".
        const bought = OFFERS.filter(({ id }) => tokens.includes(`click-${id}`) && clicked.has(`click-${id}`));
        return { json: { convertedPartnerIds: bought.map(({ partnerId }) => partnerId) } };
      },
    ],
  ];
}
