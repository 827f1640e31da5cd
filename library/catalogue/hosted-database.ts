const HOSTED_DOMAINS = ['supabase.co', 'supabase.com'];
const POOLER_LABEL = 'pooler.supabase';

/** Whether an address belongs to the database of the sign-in service, which must never be used as a catalogue. */
export function isSupabasePostgresUrl(address: string): boolean {
  if (!address) return false;
  try {
    const host = new URL(address.trim().replace(/^postgres(ql)?:/i, 'http:')).hostname.toLowerCase();
    return host.includes(POOLER_LABEL) || HOSTED_DOMAINS.some((name) => host === name || host.endsWith(`.${name}`));
  } catch {
    const text = address.toLowerCase();
    return [POOLER_LABEL, ...HOSTED_DOMAINS].some((name) => text.includes(name));
  }
}
