import { ChevronDown, ChevronRight, type LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import styles from "./rows.module.css";

interface RowProps {
  icon: LucideIcon;
  title: string;
  /** What is set now, at the end of the row. */
  value?: string | undefined;
}

const RowContent = ({ icon: Icon, title, value }: RowProps) => (
  <>
    <Icon size={20} />
    <span className={styles.title}>{title}</span>
    {value !== undefined && (
      <span className={styles.value} title={value}>
        {value}
      </span>
    )}
  </>
);

/** Rows that belong together, on one paper. */
export const SettingsGroup = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title}>
    <h2 className={styles.groupName}>{title}</h2>
    <div className={styles.group}>{children}</div>
  </section>
);

export interface SettingsDisclosureProps extends RowProps {
  onToggle?: (isOpen: boolean) => void;
  children: ReactNode;
}

/** A row that opens in place, and scrolls so far that one sees what it holds. */
export const SettingsDisclosure = ({ onToggle, children, ...row }: SettingsDisclosureProps) => (
  <details
    className={styles.disclosure}
    onToggle={({ currentTarget }) => {
      if (currentTarget.open) currentTarget.scrollIntoView({ block: "nearest" });
      onToggle?.(currentTarget.open);
    }}
  >
    <summary className={styles.row}>
      <RowContent {...row} />
      <ChevronDown size={18} className={styles.arrow} />
    </summary>
    <div className={styles.body}>{children}</div>
  </details>
);

/** A row that leads elsewhere. */
export const SettingsLink = ({
  label,
  onClick,
  ...row
}: RowProps & { label?: string; onClick: () => void }) => (
  <button type="button" aria-label={label} className={styles.row} onClick={onClick}>
    <RowContent {...row} />
    <ChevronRight size={18} className={styles.arrow} />
  </button>
);

export const SettingsSwitch = ({
  isOn,
  onChange,
  ...row
}: RowProps & { isOn: boolean; onChange: (isOn: boolean) => void }) => (
  <button
    type="button"
    role="switch"
    aria-checked={isOn}
    className={styles.row}
    onClick={() => onChange(!isOn)}
  >
    <RowContent {...row} />
    <i className={styles.switch} />
  </button>
);

export interface Choice<Value> {
  value: Value;
  label: string;
  /** Its name for assistive technology where the label is too short for one. */
  name?: string;
}

export interface ChoicesProps<Value> {
  label: string;
  choices: readonly Choice<Value>[];
  value: Value;
  onChange: (value: Value) => void;
}

/** One of a few, side by side. */
export const Choices = <Value extends string | number>(props: ChoicesProps<Value>) => (
  <fieldset aria-label={props.label} className={styles.choices}>
    {props.choices.map(({ value, label, name }) => (
      <button
        key={value}
        type="button"
        aria-label={name}
        aria-pressed={value === props.value}
        onClick={() => props.onChange(value)}
      >
        {label}
      </button>
    ))}
  </fieldset>
);
