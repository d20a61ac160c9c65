/**
 * Our own small SQL grammar. It is narrow on purpose, and accepts only a common core of SQL.
 * `npm run generate:sql` makes the lexer and the parser from it.
 *
 * Where a text fits two alternatives, the one listed first wins. Token numbers follow the order of
 * the rules, the four punctuation marks first, in the order in which the parser rules name them.
 */
grammar GenericSql;

options {
    superClass = SQLParserBase;
    caseInsensitive = true;
}

tokens {
    DELIMITER
}

@parser::header {
import { SQLParserBase } from "dt-sql-parser/dist/lib/SQLParserBase.js";
}

// Statements

program : statements* EOF;

statements : singleStatement;

singleStatement : statement SEMICOLON?;

statement
    : queryStatement       # StatementDefault
    | insertStatement      # Insert
    | updateStatement      # Update
    | deleteStatement      # Delete
    | createTableStatement # CreateTable
    | alterTableStatement  # AlterTable
    | dropTableStatement   # DropTable
    ;

// Queries

queryStatement : withClause? queryNoWith;

withClause : KW_WITH KW_RECURSIVE? namedQuery (',' namedQuery)*;

namedQuery : name=identifier KW_AS '(' queryStatement ')';

queryNoWith : queryTerm ((KW_UNION | KW_INTERSECT | KW_EXCEPT) KW_ALL? queryTerm)*;

queryTerm : queryPrimary;

queryPrimary
    : querySpecification
    | '(' queryStatement ')'
    ;

querySpecification
    : KW_SELECT setQuantifier? selectItem (',' selectItem)*
      fromClause? whereClause? groupByClause? havingClause? orderByClause? limitClause?
    ;

setQuantifier : KW_DISTINCT | KW_ALL;

selectItem
    : expression (KW_AS? identifier)?
    | qualifiedName '.' ASTERISK
    | ASTERISK
    ;

fromClause : KW_FROM relation (',' relation)*;

relation
    : left=relation joinType KW_JOIN right=relation KW_ON condition=expression # JoinRelation
    | aliasedRelation                                                          # SimpleRelation
    ;

// Because the first alternative may be empty, LEFT in "t LEFT JOIN u" is read as the alias of t.
joinType
    : KW_INNER?
    | KW_LEFT KW_OUTER?
    | KW_RIGHT KW_OUTER?
    | KW_FULL KW_OUTER?
    | KW_CROSS
    ;

aliasedRelation : relationPrimary (KW_AS? identifier)?;

relationPrimary
    : tableName              # TableNameRelation
    | '(' queryStatement ')' # SubqueryRelation
    ;

whereClause : KW_WHERE expression;

groupByClause : KW_GROUP KW_BY setQuantifier? expression (',' expression)*;

havingClause : KW_HAVING expression;

orderByClause : KW_ORDER KW_BY sortItem (',' sortItem)*;

sortItem
    : expression ordering=(KW_ASC | KW_DESC)? (KW_NULLS nullOrdering=(KW_FIRST | KW_LAST))?
    ;

limitClause : KW_LIMIT limit=expression (KW_OFFSET offset=expression)?;

// Changes of data

insertStatement : KW_INSERT KW_INTO tableName columnList? queryStatement;

columnList : '(' columnRef (',' columnRef)* ')';

updateStatement
    : KW_UPDATE tableName KW_SET updateAssignment (',' updateAssignment)* whereClause?
    ;

updateAssignment : columnRef EQ expression;

deleteStatement : KW_DELETE KW_FROM tableName whereClause?;

// Definitions of tables

createTableStatement
    : KW_CREATE KW_TABLE (KW_IF KW_NOT KW_EXISTS)? tableNameCreate
      '(' tableElement (',' tableElement)* ')' (KW_WITH properties)?
    ;

tableElement
    : columnDefinition
    | tableConstraint
    ;

columnDefinition
    : columnRef dataType (KW_NOT KW_NULL)? (KW_DEFAULT expression)? (KW_PRIMARY KW_KEY)?
    ;

tableConstraint
    : (KW_CONSTRAINT identifier)?
      ( KW_PRIMARY KW_KEY '(' columnRef (',' columnRef)* ')'
      | KW_UNIQUE '(' columnRef (',' columnRef)* ')'
      | KW_CHECK '(' expression ')'
      | KW_FOREIGN KW_KEY '(' columnRef (',' columnRef)* ')'
        KW_REFERENCES tableName '(' columnRef (',' columnRef)* ')'
      )
    ;

alterTableStatement
    : KW_ALTER KW_TABLE (KW_IF KW_EXISTS)? tableName
      ( KW_ADD KW_COLUMN (KW_IF KW_NOT KW_EXISTS)? columnDefinition
      | KW_DROP KW_COLUMN (KW_IF KW_EXISTS)? columnRef
      | KW_RENAME KW_TO tableNameCreate
      | KW_ALTER KW_COLUMN columnRef KW_SET KW_DEFAULT expression
      | KW_ALTER KW_COLUMN columnRef KW_DROP KW_DEFAULT
      )
    ;

dropTableStatement : KW_DROP KW_TABLE (KW_IF KW_EXISTS)? tableName;

// Expressions

expression : booleanExpression;

booleanExpression
    : predicatedExpression                                  # Predicated
    | KW_NOT booleanExpression                              # NotExpression
    | left=booleanExpression KW_AND right=booleanExpression # AndExpression
    | left=booleanExpression KW_OR right=booleanExpression  # OrExpression
    ;

predicatedExpression : valueExpression predicate?;

predicate
    : comparisonOperator right=valueExpression                                    # ComparisonPredicate
    | KW_NOT? KW_IN '(' expression (',' expression)* ')'                          # InPredicate
    | KW_NOT? KW_IN '(' queryStatement ')'                                        # InSubqueryPredicate
    | KW_NOT? KW_BETWEEN lower=valueExpression KW_AND upper=valueExpression       # BetweenPredicate
    | KW_NOT? KW_LIKE pattern=valueExpression (KW_ESCAPE escape=valueExpression)? # LikePredicate
    | KW_IS KW_NOT? KW_NULL                                                       # NullPredicate
    | KW_IS KW_NOT? KW_DISTINCT KW_FROM right=valueExpression                     # DistinctFromPredicate
    ;

comparisonOperator : EQ | NEQ | LT | LTE | GT | GTE;

valueExpression
    : primaryExpression                                                                # ValueExpressionDefault
    | operator=(PLUS | MINUS) valueExpression                                          # ArithmeticUnary
    | left=valueExpression operator=(ASTERISK | SLASH | PERCENT) right=valueExpression # ArithmeticBinary
    | left=valueExpression operator=(PLUS | MINUS) right=valueExpression               # ArithmeticBinary
    | left=valueExpression CONCAT right=valueExpression                                # Concatenation
    ;

primaryExpression
    : literal                                                              # LiteralExpression
    | qualifiedName '(' (setQuantifier? expression (',' expression)*)? ')' # FunctionCall
    | KW_CASE whenClause+ (KW_ELSE expression)? KW_END                     # SearchedCaseExpression
    | KW_CASE expression whenClause+ (KW_ELSE expression)? KW_END          # SimpleCaseExpression
    | KW_CAST '(' expression KW_AS dataType ')'                            # CastExpression
    | KW_COALESCE '(' expression (',' expression)* ')'                     # CoalesceExpression
    | KW_NULLIF '(' valueExpression ',' valueExpression ')'                # NullIfExpression
    | '(' expression ')'                                                   # ParenthesizedExpression
    | KW_EXISTS '(' queryStatement ')'                                     # ExistsExpression
    | subqueryExpression                                                   # SubqueryExpressionDefault
    | qualifiedName                                                        # ColumnReference
    ;

whenClause : KW_WHEN condition=expression KW_THEN result=expression;

subqueryExpression : '(' queryStatement ')';

dataType
    : KW_BOOLEAN
    | KW_TINYINT
    | KW_SMALLINT
    | KW_INT
    | KW_INTEGER
    | KW_BIGINT
    | KW_FLOAT
    | KW_DOUBLE
    | KW_DECIMAL ('(' precision=INTEGER_VALUE (',' scale=INTEGER_VALUE)? ')')?
    | KW_NUMERIC ('(' precision=INTEGER_VALUE (',' scale=INTEGER_VALUE)? ')')?
    | KW_VARCHAR ('(' maxLength=INTEGER_VALUE ')')?
    | KW_CHAR ('(' length=INTEGER_VALUE ')')?
    | KW_TEXT
    | KW_DATE
    | KW_TIME
    | KW_TIMESTAMP
    | KW_BINARY
    | KW_VARBINARY
    ;

properties : '(' property (',' property)* ')';

property : identifier EQ literal;

literal
    : KW_NULL        # NullLiteral
    | KW_TRUE        # BooleanLiteral
    | KW_FALSE       # BooleanLiteral
    | INTEGER_VALUE  # IntegerLiteral
    | DECIMAL_VALUE  # DecimalLiteral
    | DOUBLE_VALUE   # DoubleLiteral
    | STRING         # StringLiteral
    | BINARY_LITERAL # BinaryLiteral
    ;

// Names. `columnRef`, `tableName` and `tableNameCreate` tell what a name stands for.

identifier
    : IDENTIFIER
    | DIGIT_IDENTIFIER
    | QUOTED_IDENTIFIER
    | BACKQUOTED_IDENTIFIER
    | nonReserved
    ;

qualifiedName : identifier ('.' identifier)*;

columnRef : identifier;

tableName : qualifiedName;

tableNameCreate : qualifiedName;

nonReserved
    : KW_ADD | KW_ALL | KW_ASC | KW_BIGINT | KW_BINARY | KW_BOOLEAN | KW_BY | KW_CHAR | KW_COALESCE
    | KW_COLUMN | KW_CROSS | KW_DATE | KW_DECIMAL | KW_DEFAULT | KW_DESC | KW_DOUBLE | KW_FALSE
    | KW_FIRST | KW_FLOAT | KW_FULL | KW_IF | KW_INT | KW_INTEGER | KW_KEY | KW_LAST | KW_LEFT
    | KW_LIMIT | KW_NULLIF | KW_NULLS | KW_NUMERIC | KW_OFFSET | KW_OUTER | KW_RIGHT | KW_SMALLINT
    | KW_TEXT | KW_TIME | KW_TIMESTAMP | KW_TINYINT | KW_TO | KW_TRUE | KW_UNIQUE | KW_VARCHAR
    | KW_VARBINARY
    ;

// Keywords

KW_ADD        : 'ADD';
KW_ALL        : 'ALL';
KW_ALTER      : 'ALTER';
KW_AND        : 'AND';
KW_AS         : 'AS';
KW_ASC        : 'ASC';
KW_BETWEEN    : 'BETWEEN';
KW_BIGINT     : 'BIGINT';
KW_BINARY     : 'BINARY';
KW_BOOLEAN    : 'BOOLEAN';
KW_BY         : 'BY';
KW_CASE       : 'CASE';
KW_CAST       : 'CAST';
KW_CHAR       : 'CHAR';
KW_CHECK      : 'CHECK';
KW_COALESCE   : 'COALESCE';
KW_COLUMN     : 'COLUMN';
KW_CONSTRAINT : 'CONSTRAINT';
KW_CREATE     : 'CREATE';
KW_CROSS      : 'CROSS';
KW_DATE       : 'DATE';
KW_DECIMAL    : 'DECIMAL';
KW_DEFAULT    : 'DEFAULT';
KW_DELETE     : 'DELETE';
KW_DESC       : 'DESC';
KW_DISTINCT   : 'DISTINCT';
KW_DOUBLE     : 'DOUBLE';
KW_DROP       : 'DROP';
KW_ELSE       : 'ELSE';
KW_END        : 'END';
KW_ESCAPE     : 'ESCAPE';
KW_EXCEPT     : 'EXCEPT';
KW_EXISTS     : 'EXISTS';
KW_FALSE      : 'FALSE';
KW_FIRST      : 'FIRST';
KW_FLOAT      : 'FLOAT';
KW_FOREIGN    : 'FOREIGN';
KW_FROM       : 'FROM';
KW_FULL       : 'FULL';
KW_GROUP      : 'GROUP';
KW_HAVING     : 'HAVING';
KW_IF         : 'IF';
KW_IN         : 'IN';
KW_INNER      : 'INNER';
KW_INSERT     : 'INSERT';
KW_INT        : 'INT';
KW_INTEGER    : 'INTEGER';
KW_INTERSECT  : 'INTERSECT';
KW_INTO       : 'INTO';
KW_IS         : 'IS';
KW_JOIN       : 'JOIN';
KW_KEY        : 'KEY';
KW_LAST       : 'LAST';
KW_LEFT       : 'LEFT';
KW_LIKE       : 'LIKE';
KW_LIMIT      : 'LIMIT';
KW_NOT        : 'NOT';
KW_NULL       : 'NULL';
KW_NULLIF     : 'NULLIF';
KW_NULLS      : 'NULLS';
KW_NUMERIC    : 'NUMERIC';
KW_OFFSET     : 'OFFSET';
KW_ON         : 'ON';
KW_OR         : 'OR';
KW_ORDER      : 'ORDER';
KW_OUTER      : 'OUTER';
KW_PRIMARY    : 'PRIMARY';
KW_RECURSIVE  : 'RECURSIVE';
KW_REFERENCES : 'REFERENCES';
KW_RENAME     : 'RENAME';
KW_RIGHT      : 'RIGHT';
KW_SELECT     : 'SELECT';
KW_SET        : 'SET';
KW_SMALLINT   : 'SMALLINT';
KW_TABLE      : 'TABLE';
KW_TEXT       : 'TEXT';
KW_THEN       : 'THEN';
KW_TIME       : 'TIME';
KW_TIMESTAMP  : 'TIMESTAMP';
KW_TINYINT    : 'TINYINT';
KW_TO         : 'TO';
KW_TRUE       : 'TRUE';
KW_UNION      : 'UNION';
KW_UNIQUE     : 'UNIQUE';
KW_UPDATE     : 'UPDATE';
KW_VARCHAR    : 'VARCHAR';
KW_VARBINARY  : 'VARBINARY';
KW_WHEN       : 'WHEN';
KW_WHERE      : 'WHERE';
KW_WITH       : 'WITH';

// Operators and separators

EQ            : '=';
NEQ           : '<>' | '!=';
LT            : '<';
LTE           : '<=';
GT            : '>';
GTE           : '>=';
PLUS          : '+';
MINUS         : '-';
ASTERISK      : '*';
SLASH         : '/';
PERCENT       : '%';
CONCAT        : '||';
QUESTION_MARK : '?';
SEMICOLON     : ';';

// Literals

STRING         : '\'' (~'\'' | '\'\'')* '\'';
BINARY_LITERAL : 'X\'' ~'\''* '\'';
INTEGER_VALUE  : DECIMAL_INTEGER | HEXADECIMAL_INTEGER | OCTAL_INTEGER | BINARY_INTEGER;
DECIMAL_VALUE  : DECIMAL_INTEGER '.' DECIMAL_INTEGER? | '.' DECIMAL_INTEGER;
DOUBLE_VALUE   : DIGIT+ ('.' DIGIT*)? EXPONENT | '.' DIGIT+ EXPONENT;

// Names

IDENTIFIER            : (LETTER | '_') (LETTER | DIGIT | '_')*;
DIGIT_IDENTIFIER      : DIGIT (LETTER | DIGIT | '_')+;
QUOTED_IDENTIFIER     : '"' (~'"' | '""')* '"';
BACKQUOTED_IDENTIFIER : '`' (~'`' | '``')* '`';

fragment DECIMAL_INTEGER     : DIGIT ('_'? DIGIT)*;
fragment HEXADECIMAL_INTEGER : '0X' ('_'? (DIGIT | [A-F]))+;
fragment OCTAL_INTEGER       : '0O' ('_'? [0-7])+;
fragment BINARY_INTEGER      : '0B' ('_'? [01])+;
fragment EXPONENT            : 'E' [+-]? DIGIT+;
fragment DIGIT               : [0-9];
fragment LETTER              : [A-Z];

// Comments and white space stay in the token stream, because the caret can be inside them.

LINE_COMMENT      : '--' ~[\r\n]* '\r'? '\n'? -> channel(HIDDEN);
BRACKETED_COMMENT : '/*' .*? '*/' -> channel(HIDDEN);
WHITE_SPACE       : [ \t\r\n] -> channel(HIDDEN);

// A character that starts no other token. With this rule, only the parser reports errors.
UNRECOGNIZED : .;
