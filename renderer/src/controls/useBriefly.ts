import { useCallback, useEffect, useRef, useState } from "react";

/** A value that is null again after so many milliseconds, counted from the last time it was set. */
export function useBriefly<Value>(duration: number): [Value | null, (value: Value | null) => void] {
  const [value, setValue] = useState<Value | null>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const show = useCallback(
    (next: Value | null) => {
      setValue(next);
      clearTimeout(timer.current);
      if (next !== null) timer.current = setTimeout(() => setValue(null), duration);
    },
    [duration],
  );
  return [value, show];
}
