import type { PloqCommercialPolicy } from '#schema';

/** The ways to unlock something, in the words that author and viewer both read. */
export function describeAccessMethods({ methods, coinPrice }: Extract<PloqCommercialPolicy, { mode: 'restricted' }>) {
  const texts = { coins: `${coinPrice} 金币`, subscription: '会员', ad: '看广告' };
  return methods.map((method) => ({ method, text: texts[method] }));
}
