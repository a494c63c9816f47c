/** A text without line breaks inside of names such as "Scene 7". */
export const PartNames = ({ children }: { children: string }) =>
  children.split(/(\p{L}+ \d+)/u).map((part, index) =>
    index % 2 ? (
      <span key={index} style={{ whiteSpace: 'nowrap' }}>
        {part}
      </span>
    ) : (
      part
    ),
  );
