import { type ReactNode, useState } from 'react';
import { Button, Field } from '../kit';
import { useLocale } from '../locale';

/** Fields for what the user has got from a provider. The panels of the connected apps consist of them. */

type TextFieldProps = {
  label: string;
  placeholder?: string;
  /** Hides the typed text from others. */
  secret?: boolean;
  value: string;
  onChange: (value: string) => void;
};

export const CredentialField = ({ label, secret = false, onChange, ...field }: TextFieldProps) => (
  <Field label={label}>
    <input
      type={secret ? 'password' : 'text'}
      dir="ltr"
      spellCheck={false}
      autoComplete="off"
      {...field}
      onChange={({ target }) => onChange(target.value)}
    />
  </Field>
);

type ApiKeyProps = { isSaved: boolean; onSave: (key: string) => Promise<unknown>; onDisconnect: () => void };

/** A field for an API key. A stored key is never sent to the window, which only learns that there is one. */
export function ApiKey({ isSaved, onSave, onDisconnect }: ApiKeyProps) {
  const { t } = useLocale();
  const [key, setKey] = useState('');
  const placeholder = t(isSaved ? 'savedValue' : 'required');
  return (
    <div className="field-row">
      <CredentialField secret label={t('apiKey')} placeholder={placeholder} value={key} onChange={setKey} />
      {/* The screen reports a failure, and the typed key stays in the field. */}
      <Button onClick={() => void onSave(key).catch(() => {})}>{t('save')}</Button>
      {isSaved && <DisconnectButton onClick={onDisconnect} />}
    </div>
  );
}

export function DisconnectButton({ onClick }: { onClick: () => void }) {
  const { t } = useLocale();
  return (
    <Button variant="danger" onClick={onClick}>
      {t('disconnect')}
    </Button>
  );
}

export const RedirectLine = ({ address, children }: { address: string; children?: ReactNode }) => {
  const { t } = useLocale();
  return (
    <p className="quiet">
      {t('redirect')}: <code dir="ltr">{address}</code>
      {children}
    </p>
  );
};
