import { TAB_MARK } from '../platform/loopback-pages';

/**
 * Signs in at one of the local services like a browser, up to the page that ends the sign-in. With `returns: false`,
 * the user has approved, but the browser has not yet returned to the program: `back` tells the address for that.
 */
export function approvingBrowser(email: string, { decision = 'allow', ticks = true, returns = true } = {}) {
  let back = '';
  let lastPage = '';
  return {
    back: () => back,
    lastPage: () => lastPage,
    async open(opened: string) {
      const isStartPage = new URL(opened).pathname.startsWith('/start/');
      const begun = isStartPage
        ? ((await (await fetch(opened, { method: 'POST' })).json()) as { address: string; mark: string })
        : { address: opened, mark: '' };
      const sent = { headers: { Origin: new URL(begun.address).origin }, redirect: 'manual' } as const;
      const form = new URLSearchParams({ email, name: email.split('@')[0] ?? '', decision });
      const page = await (await fetch(begun.address)).text();
      for (const [, scope = ''] of ticks ? page.matchAll(/type="checkbox" name="scope" value="([^"]*)"/g) : []) {
        form.append('scope', scope);
      }
      const answer = await fetch(begun.address, { ...sent, method: 'POST', body: form });
      const address = new URL(answer.headers.get('location') ?? '');
      address.searchParams.set(TAB_MARK, begun.mark);
      back = address.href;
      if (returns) lastPage = await (await fetch(back)).text();
    },
  };
}
