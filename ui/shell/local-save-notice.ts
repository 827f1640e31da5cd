import type { PublicSettings } from '../../core/settings-values';
import type { Translate } from '../locale';

/** Tells users of earlier versions, which uploaded every recording, what is different now and where the copies are. */
export function localSaveNoticeText(
  { s3Bucket, s3Endpoint }: Pick<PublicSettings, 's3Bucket' | 's3Endpoint'>,
  t: Translate,
) {
  const bucket = s3Bucket.trim();
  const endpoint = s3Endpoint.trim();
  const where = bucket ? t('yourOwnBucketNamed', { bucket }) + (endpoint ? ` (${endpoint})` : '') : t('yourOwnBucket');
  return [t('recordingsStayLocal'), t('copiesStay', { where }), t('bucketShareOnly')].join(' ');
}
